/*
 * Gives an agent its tools for a terminal tab: running a command with or without waiting, reading
 * the screen, paging through the output of a tracked command, and typing raw keys. They share no
 * state of their own; tabs, permissions, events and the stop signal come in through the execution
 * context. Expected failures, such as a tab that cannot be used or a refused command, come back as
 * answer text, while a stop of the agent can surface as a thrown abort error. What a tool does to
 * a tab comes after it has found the tab and, for commands and keys, passed the place and policy
 * checks.
 */
import { z } from 'zod';
import { abortIfNeeded, isAbortError, waitWithSignal } from '../../../util/async/abort.ts';
import { matchGatedMutation } from '../../learning/gatedMutations.ts';
import { withReturns } from '../../terminal/typeText.ts';
import { C0_CHAR_BY_NAME } from '../catalogue/controlCharacters.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import { formatCommandOutputSlice } from './commands/commandOutput.ts';
import { checkCommandPolicy, checkTypedKeys } from './commands/commandPolicyCheck.ts';
import * as answers from './commands/execCommandAnswers.ts';
import { BackgroundCommand, CommandReport, listenForSkip } from './commands/execCommandRun.ts';
import { expectPlace, meetNewShell } from './commands/expectPlace.ts';
import { DEFAULT_WINDOW_LINES, toLineNumber } from './files/LineWindow.ts';
import { type PlacedTab, placeCommands } from './tabPlaces.ts';
import { clipToolAnswer } from './toolAnswers.ts';
import { finishSubTool, reportToolCall, startSubTool } from './toolEvents.ts';
import {
  findTabForTool,
  formatTerminalStatusHeader,
  frameTerminalContent,
  readScreen,
  resolveTerminalForTool,
  type TerminalToolResolution,
  tabArgument,
  terminalDisplayName,
} from './toolTabs.ts';

export const execCommandSchema = z.object({
  tabIdOrName: tabArgument,
  command: z.string().describe('The shell command to execute'),
  waitMode: z
    .enum(['wait', 'nowait'])
    .default('wait')
    .describe(
      'Execution mode: "wait" runs synchronously and waits for completion, "nowait" runs asynchronously and returns immediately.',
    ),
});

/**
 * `waitMode` is left out because neither runner reads it: which of the two functions gets called
 * already settles whether the command is waited for.
 */
type ExecCommandArgs = Pick<z.infer<typeof execCommandSchema>, 'tabIdOrName' | 'command'>;

export interface RunCommandOptions {
  /** Asked while the command runs; true moves it to the background. */
  shouldSkipWait?: () => boolean;
  /** Why, when it was not the user's wish. */
  getSkipWaitReason?: () => string | undefined;
}

/** Runs a command and answers its output, or says that it goes on in the background. */
export async function runCommand(
  args: ExecCommandArgs,
  context: ToolExecutionContext,
  options: RunCommandOptions = {},
): Promise<string> {
  // A string here is a finished answer, not a tab. It is returned without a report, since
  // `CommandReport` needs the tab it could not get.
  const tab = await findCommandTab(args, context);
  if (typeof tab === 'string') return tab;
  const { command } = args;
  const report = new CommandReport(context, command, tab, false);
  const place = expectPlace(context, tab);
  if (typeof place === 'string') return report.refuse(place);

  // The gate comes before the policy check, so a blocked command never gets that far. Only an
  // explicit `false` from `hasProbe` blocks: without a compounding store the comparison sees
  // `undefined` and the command goes on.
  const gate = matchGatedMutation(command);
  if (gate && context.compoundingStore?.hasProbe(context.sessionId, gate.requireProbeTag) === false) {
    return report.refuse(
      `Blocked gated mutation "${gate.id}" until ops_experiment runs with tag="${gate.requireProbeTag}" in this session. ` +
        'Call ops_experiment (hypothesis + cheap probe) first. ' +
        `If that probe already failed, do NOT retry ${gate.id} — use the INSTEAD from compounding lessons.`,
    );
  }
  const policy = await checkCommandPolicy(command, 'run_command', context, { tabs: [tab] });
  if (!policy.allowed) return report.refuse(policy.message);

  // Every refusal lies above this line, so a refused command is reported through `refuse` alone
  // and never as started.
  report.start();
  // Must exist before the command is sent, because its `finish` is handed over with the call,
  // while `register` has to wait for the id that the call answers. `finish` and `report.showWait`
  // are passed without their object, so they must not rely on being called as methods.
  const background = new BackgroundCommand(context.background, tab, command);
  const skip = listenForSkip(context);
  try {
    const result = await context.terminalService.runCommandAndWait(tab.id, command, {
      signal: context.signal,
      // Stopping the agent must not kill what it started in the user's tab.
      interruptOnAbort: false,
      // Asked anew each time, so a skip requested in the middle of the run still counts. Either
      // source is enough: the listener of this call or the caller's own `shouldSkipWait`.
      shouldSkip: () => skip.isRequested || options.shouldSkipWait?.() === true,
      onFinished: background.finish,
      place,
      chatId: context.sessionId,
      onBegunLine: report.showWait,
    });
    const id = result.history_command_match_id;
    if (result.unseen === 'went-on') report.follow(id);
    switch (result.outcome) {
      case 'skipped': {
        // Skipped and timed-out commands are still running, so they are registered as background
        // work. The other outcomes leave nothing to register.
        background.register(id);
        // A missing reason and one of blanks only both become the empty string, so the answer has
        // a single "no reason" case to handle.
        const reason = options.getSkipWaitReason?.()?.trim() ?? '';
        return report.finish(answers.formatSkippedWait(id, tab, reason), result, true);
      }
      case 'timed-out':
        background.register(id);
        return report.finish(answers.formatTimedOutWait(id, tab), result);
      case 'session-ended':
        return report.finish(
          answers.formatEndedSession(result, tab) + (await meetNewShell(context, tab, place)),
          result,
        );
      // The model that would read of the stop has been stopped itself.
      case 'aborted':
      case 'finished':
        return report.finish(answers.formatFinishedCommand(result, tab), result);
    }
  } catch (error) {
    // An abort has to reach the caller as an error, or the stopped run would carry on with an
    // ordinary answer. Any other error is turned into an answer that the model can read.
    if (isAbortError(error)) throw error;
    return report.fail(error);
  } finally {
    // Runs on each way out, also after a `return` or a rethrown abort, so the skip listener does
    // not outlive the call.
    skip.stop();
  }
}

/** Starts a command and answers at once; its end reaches the run as a notice. */
export async function runCommandNowait(
  args: ExecCommandArgs,
  context: ToolExecutionContext,
): Promise<string> {
  const tab = await findCommandTab(args, context);
  if (typeof tab === 'string') return tab;
  const { command } = args;
  const report = new CommandReport(context, command, tab, true);
  const place = expectPlace(context, tab);
  if (typeof place === 'string') return report.refuse(place);
  const policy = await checkCommandPolicy(command, 'run_command_nowait', context, { tabs: [tab] });
  if (!policy.allowed) return report.refuse(policy.message);

  report.start();
  // Same order as in `runCommand`: the object first, because `finish` goes along with the start,
  // and `register` only once the id is known.
  const background = new BackgroundCommand(context.background, tab, command);
  try {
    const id = await context.terminalService.runCommandNoWait(tab.id, command, {
      onFinished: background.finish,
      place,
      chatId: context.sessionId,
      onBegunLine: report.showWait,
    });
    background.register(id);
    report.follow(id);
    return report.note() + answers.formatStartedInBackground(id, tab);
  } catch (error) {
    return report.fail(error);
  }
}

/**
 * Common first step of both runners: the stop check, then a tab that can run commands, then its
 * place. The union separates the results, a string being the answer to give back and an object the
 * tab to use.
 */
async function findCommandTab(
  { tabIdOrName }: ExecCommandArgs,
  context: ToolExecutionContext,
): Promise<PlacedTab | string> {
  abortIfNeeded(context.signal);
  const tab = findTabForTool(context, tabIdOrName, 'canRunCommand', 'run commands in this terminal');
  return typeof tab === 'string' ? tab : placeCommands(context, tab);
}

export const readTerminalTabSchema = z.object({
  tabIdOrName: tabArgument,
  lines: z.number().default(100).describe('Number of lines to read'),
});

/** Answers what a tab shows now, also for a disconnected one. */
export async function readTerminalTab(
  args: z.infer<typeof readTerminalTabSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, terminalService } = context;
  abortIfNeeded(signal);
  const resolution = resolveTerminalForTool(context, args.tabIdOrName);
  if (!resolution.ok) return resolution.message;
  const { terminal, snapshot } = resolution;
  const name = terminalDisplayName(terminal);
  // -1 stands for "no usable number" and becomes `undefined` on the next line, which leaves the
  // hint empty and reads the screen without a line limit. A count of 0 is kept, but is falsy
  // further down, so an empty result for it triggers no second, unlimited read.
  const asked = toLineNumber(args.lines, -1);
  const lines = asked < 0 ? undefined : asked;

  // Opened only after the tab is resolved, because the early return above would leave the block
  // without its end.
  startSubTool(context, {
    toolName: 'read_terminal_tab',
    title: `Read ${name} Tab`,
    hint: lines === undefined ? '' : `last ${lines} lines`,
  });
  // A few lines may all lie below the prompt of a screen that is still half empty.
  const screen =
    readScreen(terminalService, terminal.id, lines) ||
    (lines ? readScreen(terminalService, terminal.id) : '');
  const isEmpty = screen === '' || screen === 'No output available.';
  // Only the screen text is clipped, before it is framed, so the status header and the frame stay
  // whole however much the tab shows.
  return finishSubTool(
    context,
    [
      formatTerminalStatusHeader(snapshot),
      `The following is the current visible state of the terminal tab "${name}":`,
      frameTerminalContent(isEmpty ? '(No output available.)' : clipToolAnswer(screen)),
    ].join('\n'),
  );
}

export const readCommandOutputSchema = z.object({
  tabIdOrName: tabArgument,
  history_command_match_id: z.string().describe('The unique command ID to read output from'),
  offset: z.number().optional().describe('The line number to start reading from (0-based).'),
  limit: z.number().optional().describe('The number of lines to read (defaults to 2000).'),
});

/** Answers one page of a tracked command's output, also while it runs. */
export async function readCommandOutput(
  args: z.infer<typeof readCommandOutputSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  // A failed lookup is reported too: `findCommandOutput` turns it into text, and the tab name is
  // then left `undefined`.
  abortIfNeeded(context.signal);
  const resolution = resolveTerminalForTool(context, args.tabIdOrName);
  const result = findCommandOutput(args, resolution, context);
  const tabName = resolution.ok ? terminalDisplayName(resolution.terminal) : undefined;
  reportToolCall(context, 'read_command_output', args, result, tabName);
  return result;
}

function findCommandOutput(
  args: z.infer<typeof readCommandOutputSchema>,
  resolution: TerminalToolResolution,
  { terminalService }: ToolExecutionContext,
): string {
  if (!resolution.ok) return resolution.message;
  const { terminal, snapshot } = resolution;
  const name = terminalDisplayName(terminal);
  const matchId = args.history_command_match_id;

  const task = terminalService.getCommandTask(terminal.id, matchId);
  if (!task) {
    // An unknown id is answered with the ids this terminal does know, so that the model can
    // correct itself in its next call.
    const known = terminalService
      .getCommandTasks(terminal.id)
      .map(
        ({ id, status, command, startTime }) =>
          `- id: ${id}, status: ${status}, command: ${command}, started: ${new Date(startTime).toISOString()}`,
      );
    return [
      `Error: history_command_match_id "${matchId}" not found in terminal "${name}".`,
      ...(known.length > 0 ? known : ['(No command history for this terminal)']),
    ].join('\n');
  }
  const isRunning = task.status === 'running';
  // Counts what the terminal has printed since the command began. With a start at 1,000 and a
  // current offset of 51,000 that is 50,000; if the buffer can only give back 40,000 of it, the
  // beginning has been dropped and `hasLostLines` is true. This is asked only while the command
  // runs, as later output would move the offset on without belonging to it.
  const printed = terminalService.getCurrentOffset(terminal.id) - task.startOffset;
  const hasLostLines =
    isRunning && terminalService.getBufferDelta(terminal.id, task.startOffset).length < printed;
  const page = formatCommandOutputSlice({
    output: task.output ?? '',
    offset: toLineNumber(args.offset, 0),
    limit: toLineNumber(args.limit, DEFAULT_WINDOW_LINES),
    isRunning,
  });
  return [
    formatTerminalStatusHeader(snapshot),
    `Command: ${task.command}`,
    `history_command_match_id: ${task.id}`,
    `Terminal: ${name}`,
    `Status: ${task.status}`,
    answers.frameKeptOutput(page, hasLostLines ? 'display-truncated' : task.captureStatus),
  ].join('\n');
}

/**
 * Both a missing and an empty list are rejected by the refinement, although the field itself is
 * optional.
 */
export const writeStdinSchema = z
  .object({
    tabIdOrName: tabArgument,
    sequence: z
      .array(z.string())
      .optional()
      .describe('List of strings; any item that equals a C0 name is treated as that C0 control code.'),
  })
  .refine(({ sequence }) => sequence !== undefined && sequence.length > 0, {
    message: 'Provide a non-empty sequence list.',
  });

/** Programs that read keys one by one need a moment between them. */
const KEY_PAUSE_MS = 100;
/** How long the program has to react before its screen is read. */
const SETTLE_MS = 1000;

/** Types texts and control characters into a tab and answers what it shows then. */
export async function writeStdin(
  args: z.infer<typeof writeStdinSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, terminalService, sessionId } = context;
  const sequence = args.sequence ?? [];
  let place: string | undefined;
  // Each answer passes through here, so refusals are reported as well. `place` is read at the time
  // of the call, and is still `undefined` for an answer given before the tab has been placed.
  const answer = (result: string) => {
    reportToolCall(context, 'write_stdin', sequence, result, place);
    return result;
  };
  abortIfNeeded(signal);
  const find = (idOrName: string) =>
    findTabForTool(context, idOrName, 'canWrite', 'send input to this terminal');
  const tab = find(args.tabIdOrName);
  if (typeof tab === 'string') return answer(tab);
  const placed = await placeCommands(context, tab);
  place = placed.place;
  const expected = expectPlace(context, placed);
  if (typeof expected === 'string') return answer(expected);
  // Only an item that equals a control name as a whole becomes that character; a name inside a
  // longer text is typed as text.
  const keys = sequence.map((item) => C0_CHAR_BY_NAME.get(item) ?? withReturns(item));
  // The keys are judged joined together, because a command can be spread over several items: `ls`
  // and ` -la` are checked as `ls -la`.
  const policy = await checkTypedKeys(keys.join(''), tab, context);
  // Comes before the policy answer, so a stop during the check ends the call as an abort and not
  // as a refusal.
  abortIfNeeded(signal);
  if (!policy.allowed) return answer(policy.message);
  // The tab may be gone when the user has taken a while to allow it.
  const current = find(tab.id);
  if (typeof current === 'string') return answer(current);

  // Raised right after each write, so it counts what the tab has already received. A stop in the
  // pause after the second of three keys reports "Sent 2 of 3".
  let sentCount = 0;
  try {
    for (const key of keys) {
      abortIfNeeded(signal);
      terminalService.write(tab.id, key);
      sentCount++;
      // A single item skips the pause. With several, one follows the last item too: three keys
      // take 300 ms, and the settling time comes on top.
      if (sequence.length > 1) await waitWithSignal(KEY_PAUSE_MS, signal);
    }
    await waitWithSignal(SETTLE_MS, signal);
    // Reached only when all keys were sent and the wait ran to its end; an abort on the way skips
    // it.
    terminalService.chatLearnsPlace(tab.id, sessionId);
  } catch (error) {
    // The tab has them, whether or not the agent still wants to know.
    if (isAbortError(error)) answer(`Sent ${sentCount} of ${keys.length} before the agent was stopped.`);
    // The `answer` call above only reports what was sent, its return value being dropped. The
    // error still goes to the caller, abort or not.
    throw error;
  }
  const screen = readScreen(terminalService, tab.id) || 'No output available.';
  return answer(
    `Sent sequence: ${sequence.join(', ')}. The following is the current visible state of the terminal tab ` +
      `"${tab.name}" 1s after the sequence was sent:\n${frameTerminalContent(screen)}`,
  );
}
