import { Worker } from 'node:worker_threads';
import type { DiskJobs } from './diskJobs.ts';

interface Request {
  call: [job: keyof DiskJobs, ...args: unknown[]];
  answer: PromiseWithResolvers<never>;
}

/** After this time without work a thread ends and gives its memory back. */
const IDLE_MS = 10_000;
/** Fewer than a transfer has under way, so that the threads work on while this one takes its answers. */
const BATCH_SIZE = 16;

class DiskThread {
  /** The batches that the thread has, in the order in which it answers them. */
  readonly batches: Request[][] = [];
  #worker: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  take(batch: Request[]): void {
    clearTimeout(this.#idleTimer);
    this.#worker ??= this.#start();
    this.#worker.ref();
    this.#worker.postMessage(batch.map(({ call }) => call));
    this.batches.push(batch);
  }

  #start(): Worker {
    const worker = new Worker(new URL('./diskJobs.ts', import.meta.url), { execArgv: [] });
    worker.on('message', (results: never[]) => {
      for (const [index, { answer }] of this.batches.shift()!.entries()) answer.resolve(results[index]!);
      if (this.batches.length > 0) return;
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

/**
 * Runs jobs of many small steps on this machine's disks. Handing a step to the pool of threads costs more than the step
 * itself, so threads of our own take whole jobs, several at a time. They serve one task alone: where a network drive has
 * gone, they wait until it is back, and hold up nothing else.
 */
export class DiskThreads {
  readonly #threads = [new DiskThread(), new DiskThread()] as const;
  #gathered: Request[] = [];

  run<Job extends keyof DiskJobs>(
    ...call: [job: Job, ...args: Parameters<DiskJobs[Job]>]
  ): Promise<ReturnType<DiskJobs[Job]>> {
    const answer = Promise.withResolvers<never>();
    const count = this.#gathered.push({ call, answer });
    if (count === BATCH_SIZE) this.#send();
    else if (count === 1) setImmediate(() => this.#send());
    return answer.promise;
  }

  #send(): void {
    if (this.#gathered.length === 0) return;
    const [first, second] = this.#threads;
    (first.batches.length <= second.batches.length ? first : second).take(this.#gathered);
    this.#gathered = [];
  }
}
