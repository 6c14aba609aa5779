/*
 * Lets the model pause, either for a fixed time or until a terminal tab has come to rest. Both
 * tools report their start, wait in a way that the run's signal can end, and answer with a text
 * for the model. The fixed pause is a race between a timer, a queued notice and the end of the
 * run. The other polls the screen and counts equal readings, up to a limit.
 */
import { z } from 'zod';
import { abortIfNeeded, createAbortError, waitWithSignal } from '../../../util/async/abort.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import { finishSubTool, startSubTool } from './toolEvents.ts';
import { findTabForTool, frameTerminalContent, readScreen } from './toolTabs.ts';

export const waitSchema = z.object({
  seconds: z.number().min(5).max(120).describe('Number of seconds to wait (5-120)'),
});

/** Pauses; a notice that becomes available for the run ends the pause early. */
export async function wait(args: z.infer<typeof waitSchema>, context: ToolExecutionContext): Promise<string> {
  const { sessionId, messageId, sendEvent, signal } = context;
  const { seconds } = args;
  startSubTool(context, { title: 'Wait', hint: `Waiting for ${seconds}s...`, input: args });
  const outcome = await waitWithSignalOrQueuedInsertion(
    seconds * 1000,
    signal,
    context.waitForQueuedInsertion,
  );
  if (outcome === 'queued_insertion') {
    context.markWaitInterruptedByQueuedInsertion?.();
    return finishSubTool(context, 'Wait ended early because a queued agent notification became available.');
  }
  sendEvent(sessionId, { type: 'sub_tool_finished', messageId });
  return `Waited for ${seconds} seconds.`;
}

/** The timer, a queued notice and the end of the run race; whichever comes first releases the others. */
export async function waitWithSignalOrQueuedInsertion(
  ms: number,
  signal: AbortSignal | undefined,
  waitForQueuedInsertion: ToolExecutionContext['waitForQueuedInsertion'],
): Promise<'timer' | 'queued_insertion'> {
  // Without a source of notices nothing is left to race but the timer and the signal.
  if (!waitForQueuedInsertion) {
    await waitWithSignal(ms, signal);
    return 'timer';
  }
  // A signal that is already aborted fires no further event, so the listener below would miss it
  // and the full time would pass.
  abortIfNeeded(signal);
  // Aborted once the race is decided; the timer, the listener on the run's signal and the wait for
  // a notice all hang on it.
  const settled = new AbortController();
  try {
    return await new Promise((resolve, reject) => {
      const timer = setTimeout(() => resolve('timer'), ms);
      settled.signal.addEventListener('abort', () => clearTimeout(timer));
      signal?.addEventListener('abort', () => reject(createAbortError()), { signal: settled.signal });
      waitForQueuedInsertion(settled.signal).then((isQueued) => {
        // False says that no notice can come any more: the time still has to pass.
        if (isQueued) resolve('queued_insertion');
      }, reject);
    });
  } finally {
    // Runs after a rejection too. Without it the timer would go on, and every wait would leave a
    // listener behind on the run's signal, which may outlast many waits.
    settled.abort();
  }
}

export const waitTerminalIdleSchema = z.object({
  tabIdOrName: z.string().describe('The ID or Name of the terminal tab to monitor'),
});

/**
 * Together with the number of polls this makes the 120 seconds that the timeout text names as a
 * fixed figure, so the three must change together.
 */
const IDLE_POLL_MS = 1000;
const IDLE_MAX_POLLS = 120;
/** Readings in a row that must equal the one before them. */
const IDLE_UNCHANGED_READS = 4;

/** Watches a tab until its screen stops changing. */
export async function waitTerminalIdle(
  args: z.infer<typeof waitTerminalIdleSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, terminalService } = context;
  abortIfNeeded(signal);
  const tab = findTabForTool(
    context,
    args.tabIdOrName,
    'canRunCommand',
    'wait for this terminal to become idle',
  );
  // A text instead of a tab is already the answer to the model; it goes back before any start is
  // reported.
  if (typeof tab === 'string') return tab;
  startSubTool(context, { toolName: 'wait_terminal_idle', title: `Waiting on ${tab.name}`, hint: '' });
  // Reads the screen anew when called, so the answer shows the state at the end of the wait.
  const answer = (finding: string) =>
    finishSubTool(
      context,
      `${finding} The following is the current visible state of the terminal tab "${tab.name}":\n` +
        frameTerminalContent(readScreen(terminalService, tab.id)),
    );

  let lastScreen = '';
  let unchangedReads = 0;
  for (let polls = 0; polls < IDLE_MAX_POLLS; polls++) {
    abortIfNeeded(signal);
    const screen = readScreen(terminalService, tab.id);
    // Readings A, B, B, B, B, B give 0, 0, 1, 2, 3, 4, so a tab needs five equal readings, about
    // four seconds, to count as idle. One change starts the count again, and so does an empty
    // screen, which may only mean that no output has come yet.
    unchangedReads = screen !== '' && screen === lastScreen ? unchangedReads + 1 : 0;
    lastScreen = screen;
    if (unchangedReads === IDLE_UNCHANGED_READS) return answer('The terminal has stabilized.');
    await waitWithSignal(IDLE_POLL_MS, signal);
  }
  return answer(
    'Wait timeout: The terminal has been running for over 120s and is still not idle. ' +
      'Please check if the task is still running correctly. If you need to continue waiting, run this tool again. ' +
      'If you need to stop it, use write_stdin (e.g., Ctrl+C).',
  );
}
