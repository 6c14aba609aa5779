import { abortIfNeeded } from '../../../../util/async/abort.ts';
import { C0_CHAR_BY_NAME, C0_NAME_BY_CHAR } from '../../catalogue/controlCharacters.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import type { ToolTab } from '../terminal_runtime_guard.ts';

export interface CommandPolicyCheckResult {
  allowed: boolean;
  /** Why not; the tool's answer to the model. */
  message: string;
}

interface Question {
  /** Where it would run: the user is asked for these, and on Windows the same words are another command. */
  tabs?: readonly ToolTab[];
  /** What the user and the model read of a command when it differs from what the rules judge. */
  show?: (command: string) => string;
}

/** The one gate for everything that the agent types into a tab. */
export function checkCommandPolicy(
  command: string,
  toolName: string,
  context: ToolExecutionContext,
  question?: Question,
): Promise<CommandPolicyCheckResult> {
  return checkCommandsPolicy([command], toolName, context, question);
}

/** The same for several commands: one that is denied refuses all, and those that need asking share one question. */
export async function checkCommandsPolicy(
  commands: readonly string[],
  toolName: string,
  context: ToolExecutionContext,
  { tabs = [], show = (command) => command }: Question = {},
): Promise<CommandPolicyCheckResult> {
  const { sessionId, messageId, sendEvent, signal, commandPolicyService } = context;
  abortIfNeeded(signal);
  const systems = new Set(tabs.map(({ id }) => context.terminalService.getRemoteOs(id)));
  if (tabs.length === 0) systems.add(undefined);
  const asked = new Set<string>();
  for (const os of systems) {
    for (const command of new Set(commands)) {
      const decision = await commandPolicyService.evaluate(command, context.commandPolicyMode, os);
      abortIfNeeded(signal);
      if (decision === 'deny')
        return { allowed: false, message: `Command blocked by policy: ${show(command)}` };
      if (decision !== 'allow') asked.add(show(command));
    }
  }
  if (asked.size === 0) return { allowed: true, message: '' };
  const shownCommand = [...asked].join('\n');
  const approved = await commandPolicyService.requestApproval({
    sessionId,
    messageId,
    command: shownCommand,
    toolName,
    tabName: tabs.map(({ name }) => name).join(', ') || undefined,
    sendEvent,
    signal,
  });
  return approved
    ? { allowed: true, message: '' }
    : { allowed: false, message: `User rejected command: ${shownCommand}` };
}

/**
 * The command lines that a key sequence types, for the policy to judge: Enter ends a line, and any other control
 * character stands on a line of its own, so that a rule for `reboot` also meets `reboot` followed by Enter.
 */
export function typedCommandLines(sequence: readonly string[]): string {
  return sequence
    .map((item) => C0_CHAR_BY_NAME.get(item) ?? item)
    .join('')
    .replaceAll(/[\x00-\x1f\x7f]/g, (character) =>
      character === '\r' || character === '\n' ? '\n' : `\n${C0_NAME_BY_CHAR.get(character)}\n`,
    )
    .replaceAll(/\n+/g, '\n')
    .replaceAll(/^\n|\n$/g, '');
}
