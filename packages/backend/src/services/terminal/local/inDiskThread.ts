import { Worker } from 'node:worker_threads';
import type { DiskJobs } from './diskJobs.ts';

interface Request {
  call: [job: keyof DiskJobs, ...args: unknown[]];
  answer: PromiseWithResolvers<never | undefined>;
}

/** After this time without work a thread ends and gives its memory back. */
const IDLE_MS = 10_000;
/** Longer than a slow disk takes for one batch. Then it waits for a network drive that has gone. */
const SILENCE_LIMIT_MS = 60_000;
/** Fewer than a transfer has under way, so that the threads work on while this one takes its answers. */
const BATCH_SIZE = 16;

class DiskThread {
  /** The batches that the thread has, in the order in which it answers them. */
  readonly batches: Request[][] = [];
  #worker: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #silenceTimer: NodeJS.Timeout | undefined;

  take(batch: Request[]): void {
    clearTimeout(this.#idleTimer);
    this.#worker ??= this.#start();
    this.#worker.ref();
    this.#worker.postMessage(batch.map(({ call }) => call));
    if (this.batches.push(batch) === 1) this.#expectAnswer();
  }

  #expectAnswer(): void {
    clearTimeout(this.#silenceTimer);
    this.#silenceTimer = setTimeout(() => this.#giveUp(), SILENCE_LIMIT_MS).unref();
  }

  /** What has been asked of the thread is left to the ordinary road. */
  #giveUp(): void {
    this.#worker?.unref();
    this.#worker = undefined;
    for (const { answer } of this.batches.splice(0).flat()) answer.resolve(undefined);
  }

  #start(): Worker {
    const worker = new Worker(new URL('./diskJobs.ts', import.meta.url), { execArgv: [] });
    worker.on('message', (results: never[]) => {
      if (worker !== this.#worker) return void worker.terminate();
      for (const [index, { answer }] of this.batches.shift()!.entries()) answer.resolve(results[index]!);
      if (this.batches.length > 0) return this.#expectAnswer();
      clearTimeout(this.#silenceTimer);
      worker.unref();
      this.#idleTimer = setTimeout(() => {
        this.#worker = undefined;
        void worker.terminate();
      }, IDLE_MS).unref();
    });
    worker.on('error', (error) => {
      this.#worker = undefined;
      for (const { answer } of this.batches.splice(0).flat()) answer.reject(error);
    });
    return worker;
  }
}

const threads = [new DiskThread(), new DiskThread()] as const;
let gathered: Request[] = [];

/**
 * Runs a job of many small steps on this machine's disk. Handing a step to the pool of threads costs more than the
 * step itself, so threads of our own take whole jobs, several at a time. Answers nothing where the disk does not answer.
 */
export function inDiskThread<Job extends keyof DiskJobs>(
  ...call: [job: Job, ...args: Parameters<DiskJobs[Job]>]
): Promise<ReturnType<DiskJobs[Job]> | undefined> {
  const answer = Promise.withResolvers<never | undefined>();
  const count = gathered.push({ call, answer });
  if (count === BATCH_SIZE) send();
  else if (count === 1) setImmediate(send);
  return answer.promise;
}

function send(): void {
  if (gathered.length === 0) return;
  const [first, second] = threads;
  (first.batches.length <= second.batches.length ? first : second).take(gathered);
  gathered = [];
}
