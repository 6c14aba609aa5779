import { randomUUID } from 'node:crypto';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { z } from 'zod';
import { isStop } from '../../../util/async/abort.ts';
import {
  COMMAND_POLICY_DECISION_SCHEMA,
  createCommandPolicyUserPrompt,
} from '../../AgentHelper/prompts/decisionPrompts.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { execCommandSchema, runCommand, runCommandNowait } from '../../AgentHelper/tools/terminalTools.ts';
import {
  formatTerminalUnavailableForTool,
  resolveTerminalForTool,
} from '../../AgentHelper/tools/toolTabs.ts';
import { validateToolArguments } from '../../AgentHelper/tools/validateToolArguments.ts';
import { normalizeLogReason } from '../logReason.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { askActionModel } from '../run/sideDecisions.ts';
import { createExecutionContext } from '../toolCalls/createExecutionContext.ts';
import { createToolMessage } from '../toolCalls/toolMessages.ts';

const log = logger('AgentService_v2', 'exec_command_guard');

/** Runs "exec_command", the next call of the batch. */
export async function runCommandTool(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const [call, ...pendingToolCalls] = state.pendingToolCalls;
  if (call?.name !== 'exec_command') return {};
  const messageId = randomUUID();
  const context = createExecutionContext(run, messageId);
  const result = await execute(call.args, context, run, state.messages);
  return { messages: createToolMessage(call, messageId, result), pendingToolCalls };
}

async function execute(
  args: unknown,
  context: ToolExecutionContext,
  run: AgentRun,
  history: readonly ChatMessage[],
): Promise<string> {
  let call: z.output<typeof execCommandSchema>;
  try {
    call = validateToolArguments(execCommandSchema, args);
  } catch (error) {
    return `Parameter validation error for exec_command: ${messageOf(error)}`;
  }
  const resolution = resolveTerminalForTool(context, call.tabIdOrName);
  if (!resolution.ok) return resolution.message;
  const { terminal, snapshot } = resolution;
  if (!snapshot.canRunCommand) {
    return formatTerminalUnavailableForTool(snapshot, 'run commands in this terminal');
  }
  if (call.waitMode === 'nowait') {
    const started = await runCommandNowait(call, context);
    return `${started}\nThis command may hang, so it is run asynchronously.`;
  }
  if (!run.flags.execCommandActionModelEnabled) return runCommand(call, context);

  const question = createCommandPolicyUserPrompt({
    tabTitle: terminal.title,
    tabId: terminal.id,
    tabType: terminal.type,
    command: call.command,
  });
  const audit = new WaitAudit(run, history, question);
  try {
    return await runCommand(call, context, {
      shouldSkipWait: () => audit.skipReason !== undefined,
      getSkipWaitReason: () => audit.skipReason,
    });
  } finally {
    await audit.end();
  }
}

/** Asks the action model, beside the running command, whether it is worth waiting for. */
class WaitAudit {
  /** Set once the model has decided against waiting. */
  skipReason: string | undefined;
  readonly #end = new AbortController();
  readonly #done: Promise<void>;

  constructor(run: AgentRun, history: readonly ChatMessage[], question: ChatMessage) {
    this.#done = this.#audit(run, history, question);
  }

  async end(): Promise<void> {
    this.#end.abort();
    await this.#done;
  }

  async #audit(run: AgentRun, history: readonly ChatMessage[], question: ChatMessage): Promise<void> {
    const signal = AbortSignal.any([run.signal, this.#end.signal]);
    try {
      const { decision, reason } = await askActionModel(
        run,
        history,
        question,
        COMMAND_POLICY_DECISION_SCHEMA,
        'exec_command_parallel_audit',
        signal,
      );
      const change = decision === 'nowait' ? 'Triggered nowait switch.' : 'Decision kept wait mode.';
      log.info(`${change} reason=${normalizeLogReason(reason)}`);
      if (decision === 'nowait' && !signal.aborted) {
        this.skipReason = reason.trim() || 'action model decided this command should not block';
      }
    } catch (error) {
      const isStopped = isStop(error, signal);
      log.info(isStopped ? 'Abort trigger received. keep wait mode.' : 'Decision skipped, keep wait mode.');
    }
  }
}
