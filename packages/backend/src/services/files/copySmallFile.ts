import { Worker } from 'node:worker_threads';

export type SmallCopy = [sourcePath: string, draftPath: string, targetPath: string];

interface Request {
  copy: SmallCopy;
  answer: PromiseWithResolvers<number | undefined>;
}

/** After this time without work the thread ends and gives its memory back. */
const IDLE_MS = 10_000;

let worker: Worker | undefined;
let idleTimer: NodeJS.Timeout | undefined;
let gathered: Request[] = [];
/** The batches that the thread has, in the order in which it answers them. */
const sent: Request[][] = [];

/**
 * Copies a small file of this machine, by way of a draft, to a name that is free, and answers its size. For anything else, and after any failure, it changes nothing
 * and answers nothing: the ordinary road knows what to do and to say. Each step of a copy through the pool of threads
 * costs more than the step itself, so one thread takes all steps of all copies that one turn of the event loop asks for.
 */
export function copySmallFile(...copy: SmallCopy): Promise<number | undefined> {
  const answer = Promise.withResolvers<number | undefined>();
  if (gathered.push({ copy, answer }) === 1) setImmediate(send);
  return answer.promise;
}

function send(): void {
  clearTimeout(idleTimer);
  worker ??= startWorker();
  worker.ref();
  worker.postMessage(gathered.map(({ copy }) => copy));
  sent.push(gathered);
  gathered = [];
}

function startWorker(): Worker {
  const started = new Worker(new URL('./smallFilesWorker.ts', import.meta.url), { execArgv: [] });
  started.on('message', (sizes: (number | undefined)[]) => {
    for (const [index, { answer }] of sent.shift()!.entries()) answer.resolve(sizes[index]);
    if (sent.length > 0) return;
    started.unref();
    idleTimer = setTimeout(() => {
      worker = undefined;
      void started.terminate();
    }, IDLE_MS).unref();
  });
  started.on('error', (error) => {
    worker = undefined;
    for (const { answer } of sent.splice(0).flat()) answer.reject(error);
  });
  return started;
}
