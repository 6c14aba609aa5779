import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import {
  createWriteStdinPolicyUserPrompt,
  WRITE_STDIN_POLICY_DECISION_SCHEMA,
} from '../../AgentHelper/prompts/decisionPrompts.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { resolveTerminalForTool } from '../../AgentHelper/tools/toolTabs.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { askActionModel } from '../run/sideDecisions.ts';

const log = logger('AgentService_v2');

interface WriteStdinArgs {
  tabIdOrName: string;
  sequence?: string[];
}

/**
 * Has the action model look for control characters that were spelt as text. Answers why the input must not be sent, or
 * nothing; an audit that cannot be made blocks nothing.
 */
export async function auditWriteStdin(
  args: unknown,
  context: ToolExecutionContext,
  run: AgentRun,
  history: readonly ChatMessage[],
): Promise<string | undefined> {
  const { tabIdOrName, sequence = [] } = args as WriteStdinArgs;
  if (!run.flags.writeStdinActionModelEnabled) return undefined;
  // The tool itself says what is wrong with the tab.
  const resolution = resolveTerminalForTool(context, tabIdOrName);
  if (!resolution.ok || !resolution.snapshot.canWrite) return undefined;
  try {
    const { decision, reason } = await askActionModel(
      run,
      history,
      createWriteStdinPolicyUserPrompt({ chars: sequence }),
      WRITE_STDIN_POLICY_DECISION_SCHEMA,
      'write_stdin',
      run.signal,
    );
    if (decision === 'allow') return undefined;
    const refusal = [
      `This call was blocked because the auditor found issues: ${reason}`,
      '',
      'Actually, your intention might be different. Please re-read the description of the write_stdin tool to confirm what you really want to do, and then call write_stdin again with the correct parameters.',
    ].join('\n');
    log.info('Action model decision for write_stdin blocked:', refusal);
    return refusal;
  } catch (error) {
    if (!run.signal.aborted) {
      log.warn('Action model decision for write_stdin failed after retries, falling back to allow:', error);
    }
    return undefined;
  }
}
