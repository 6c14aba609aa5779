/*
 * Kills the process from a worker thread when the main thread has made no progress for too long,
 * after printing what held it up. Each message lists the running tests and replaces the one timer.
 * With names in it, or before the first message, the main thread is paused in the debugger for its
 * stack; with an empty list it is asked which resources are still open.
 */
import { writeSync } from 'node:fs';
import { Session } from 'node:inspector';
import { parentPort } from 'node:worker_threads';
import { TEST_LIMIT_MS } from './timeLimits.ts';

/** A test that merely waits is ended earlier, by its own time limit. */
const SPINNING_LIMIT_MS = TEST_LIMIT_MS + 30_000;
/** Loading a file takes less on the busiest machine, and so does closing what its tests have opened. */
const BETWEEN_TESTS_LIMIT_MS = 120_000;

const main = new Session();
let limit = setTimeout(endBusyFile, BETWEEN_TESTS_LIMIT_MS, 'The file is still being loaded');
parentPort?.on('message', (running: string[]) => {
  clearTimeout(limit);
  limit =
    running.length > 0
      ? setTimeout(endBusyFile, SPINNING_LIMIT_MS, `"${running.join('", "')}" does not end`)
      : setTimeout(endOpenFile, BETWEEN_TESTS_LIMIT_MS);
});

function endBusyFile(state: string): void {
  const urls = new Map<string, string>();
  main.connectToMainThread();
  main.on('Debugger.scriptParsed', ({ params }) => urls.set(params.scriptId, params.url));
  main.on('Debugger.paused', ({ params }) => {
    const frames = params.callFrames.map(
      ({ functionName, location: { scriptId, lineNumber } }) =>
        `\n    at ${functionName || '<anonymous>'} (${urls.get(scriptId)}:${lineNumber + 1})`,
    );
    endProcess(`${state} and stands${frames.slice(0, 8).join('')}`);
  });
  // Enabling first reports the scripts already loaded, which fills the map that turns the script
  // ids of the paused frames into addresses.
  main.post('Debugger.enable');
  main.post('Debugger.pause');
  // Used when no pause comes within five seconds; the state is then printed without a stack.
  setTimeout(endProcess, 5000, `${state}.`);
}

function endOpenFile(): void {
  main.connectToMainThread();
  main.post('Runtime.evaluate', { expression: 'process.getActiveResourcesInfo().join(", ")' }, (_, answer) =>
    endProcess(`The tests have left something open that keeps the process alive: ${answer?.result.value}`),
  );
}

function endProcess(reason: string): void {
  // Written synchronously, since SIGKILL leaves no time for buffered output. In a worker,
  // process.exit would end only this thread.
  writeSync(2, `${reason}\n`);
  process.kill(process.pid, 'SIGKILL');
}
