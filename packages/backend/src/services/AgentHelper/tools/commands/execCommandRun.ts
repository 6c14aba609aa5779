import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { abortIfNeeded, isAbortError } from '../../../../util/async/abort.ts';
import { present } from '../../../../util/present.ts';
import type { TerminalCommandResult } from '../../../terminal/commands/commandTasks.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import { buildExecCommandNowaitCompletedInsertion } from '../../prompts/backgroundWorkNotices.ts';
import type {
  BackgroundExecCommandInput,
  BackgroundReports,
  ToolExecutionContext,
} from '../../ToolExecutionContext.ts';
import { noteCommandPlace, type PlacedTab } from '../tabPlaces.ts';
import type { ToolTab } from '../toolTabs.ts';
import {
  explainCommandFailure,
  formatCommandFailure,
  formatEndedSession,
  formatFinishedCommand,
} from './execCommandAnswers.ts';

const log = logger('AgentService_v2');

/** How the chat view tells commands apart, and what it shows of them. */
type ShownCommand = Pick<
  Extract<AgentEvent, { type: 'command_started' }>,
  'messageId' | 'commandId' | 'command' | 'tabName'
>;

/** What the chat view learns of one command: a start, an end, and a second one when it went on after the first. */
export class CommandReport {
  readonly #context: ToolExecutionContext;
  readonly #tab: PlacedTab;
  readonly #command: ShownCommand;
  readonly #isNowait: boolean;

  constructor(context: ToolExecutionContext, command: string, tab: PlacedTab, isNowait: boolean) {
    const { messageId } = context;
    this.#context = context;
    this.#tab = tab;
    this.#command = { messageId, commandId: messageId, command, tabName: tab.place };
    this.#isNowait = isNowait;
  }

  start(): void {
    const { sendEvent, sessionId, signal } = this.#context;
    abortIfNeeded(signal);
    sendEvent(sessionId, { type: 'command_started', ...this.#command, isNowait: this.#isNowait });
  }

  /** Shows whether it waits for a line that somebody has begun. The tab keeps this for as long as the command runs. */
  get showWait(): (isLineAwaited: boolean) => void {
    const { sendEvent } = this.#context.background;
    const { messageId, commandId } = this.#command;
    return (isLineAwaited) => sendEvent({ type: 'command_waits', messageId, commandId, isLineAwaited });
  }

  /** What the model must know of the shell to read the command's answer. */
  note(): string {
    return noteCommandPlace(this.#tab);
  }

  /** Answers the tool's answer: the output, behind what there is to note. The chat view has the output alone. */
  finish(
    output: string,
    end: Pick<TerminalCommandResult, 'exitCode' | 'unseen' | 'isInOwnShell'>,
    movedToBackground = false,
  ): string {
    const note = end.isInOwnShell ? '' : this.note();
    return note + this.#end(output, end, movedToBackground);
  }

  /** Shows a command that was never typed as a failed one. */
  refuse(reason: string): string {
    this.start();
    return this.#end(reason, { exitCode: -1 });
  }

  /** Answers what the model must know. The chat view has the reason alone: a screen would pass for the command's output. */
  fail(error: unknown): string {
    this.#end(explainCommandFailure(error, this.#tab), { exitCode: -1 });
    return formatCommandFailure(error, this.#tab, this.#context.terminalService);
  }

  #end(
    output: string,
    { exitCode, unseen }: Pick<TerminalCommandResult, 'exitCode' | 'unseen'>,
    movedToBackground = false,
  ): string {
    const { sendEvent, sessionId } = this.#context;
    const moved = movedToBackground ? { isNowait: true } : {};
    sendEvent(sessionId, {
      type: 'command_finished',
      ...this.#command,
      exitCode,
      ...present({ unseen }),
      outputDelta: output,
      ...moved,
    });
    return output;
  }

  /** Has the chat view learn of the command's end although nobody waits for it any more. */
  follow(taskId: string): void {
    const { terminalService, background } = this.#context;
    const told = tellLateEnd(this.#command, this.#tab, taskId, terminalService, background.sendEvent);
    log.inBackground('Telling the end of a command', told);
  }
}

/** Holds nothing else of the call, since it may wait for days. */
async function tellLateEnd(
  command: ShownCommand,
  tab: ToolTab,
  taskId: string,
  terminalService: TerminalService,
  sendEvent: BackgroundReports['sendEvent'],
): Promise<void> {
  const end = await terminalService.waitForTask(tab.id, taskId, { hasNoLimit: true }).then(
    (result) => {
      const format = result.outcome === 'finished' ? formatFinishedCommand : formatEndedSession;
      return { exitCode: result.exitCode, unseen: result.unseen, outputDelta: format(result, tab) };
    },
    (error) => ({
      exitCode: -1,
      unseen: 'session-ended' as const,
      outputDelta: explainCommandFailure(error, tab),
    }),
  );
  sendEvent({ type: 'command_finished', ...command, ...present(end) });
}

/** Tells the agent run about a command's end, once, and only when the command was sent to the background. */
export class BackgroundCommand {
  readonly #reports: BackgroundReports;
  readonly #command: Omit<BackgroundExecCommandInput, 'historyCommandMatchId'>;
  #isRegistered = false;
  #finished: TerminalCommandResult | undefined;

  constructor(reports: BackgroundReports, tab: ToolTab, command: string) {
    this.#reports = reports;
    this.#command = { terminalId: tab.id, terminalName: tab.name, command };
  }

  register(historyCommandMatchId: string): void {
    this.#isRegistered = true;
    try {
      this.#reports.registerBackgroundExecCommand?.({ ...this.#command, historyCommandMatchId });
      if (this.#finished) this.#notify(this.#finished);
    } catch (error) {
      // The command runs whether or not the run's registry knows of it.
      log.warn('Failed to register a background command:', error);
    }
  }

  readonly finish = (result: TerminalCommandResult): void => {
    this.#finished = result;
    if (this.#isRegistered) this.#notify(result);
  };

  #notify({
    history_command_match_id: historyCommandMatchId,
    exitCode,
    unseen,
  }: TerminalCommandResult): void {
    const command = { ...this.#command, historyCommandMatchId, ...(!unseen && { exitCode }) };
    this.#reports.completeBackgroundExecCommand?.(command);
    this.#reports.enqueueQueuedInsertion?.(buildExecCommandNowaitCompletedInsertion(command));
  }
}

export interface SkipListener {
  readonly isRequested: boolean;
  stop(): void;
}

/** The approval of the same call arrives under the same id, and a double click sends it twice. */
const MAX_STRAY_ANSWERS = 10;

/** Hears the user's wish not to wait any longer. */
export function listenForSkip({ waitForFeedback, messageId }: ToolExecutionContext): SkipListener {
  const listener = {
    isRequested: false,
    isStopped: false,
    stop() {
      listener.isStopped = true;
    },
  };
  const listen = async () => {
    for (let answers = 0; waitForFeedback && answers < MAX_STRAY_ANSWERS && !listener.isStopped; answers++) {
      const feedback = await waitForFeedback(messageId);
      if (feedback === null) return;
      if (feedback.type === 'SKIP_WAIT') {
        listener.isRequested = true;
        return;
      }
    }
  };
  listen().catch((error) => {
    if (!isAbortError(error)) log.warn('Cannot listen for a skipped wait:', error);
  });
  return listener;
}
