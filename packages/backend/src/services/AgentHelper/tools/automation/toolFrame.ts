import type { AutomationScope, Playbook } from '@tovrel/shared/automation/automation.ts';
import type { AutomationManager } from '../../../automation/AutomationManager.ts';
import { storedSecrets } from '../../../automation/playbooks/variables.ts';
import { frameLastLines } from '../../../automation/targets/RunFailure.ts';
import {
  type ConnectionSettings,
  findTargetSystems,
  nameMachines,
} from '../../../automation/targets/resolveTargets.ts';
import { createSecretMasker } from '../../../redaction/secretValues.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { checkCommandsPolicy } from '../commands/commandPolicyCheck.ts';
import { reportToolCall, startSubTool } from '../toolEvents.ts';
import { frameTerminalContent } from '../toolTabs.ts';

export const NO_CATALOGUE =
  'Automation store is not available in this runtime (no automation manager wired).';

/** One call of a tool that works on the catalogue. */
export interface CatalogueCall {
  catalogue: AutomationManager;
  context: ToolExecutionContext;
  /**
   * Why the command policy refuses commands that the call would store or run in these scopes; nothing when it allows
   * them. Without this, a denied command would only have to be put into a script, task or playbook.
   */
  refusalOf(
    commands: readonly string[],
    scopes: readonly AutomationScope[],
    suppliedSecrets?: readonly string[],
    /** What the question and the refusal say in place of commands that nobody can read. */
    shown?: string,
  ): Promise<string | undefined>;
}

/** A tool that answers with one text, which the chat shows together with its arguments. */
export function catalogueTool<Args>(
  toolName: string,
  act: (args: Args, call: CatalogueCall) => string | Promise<string>,
  options: { unavailable?: string; shownArgs?: (args: Args, context: ToolExecutionContext) => unknown } = {},
): (args: Args, context: ToolExecutionContext) => Promise<string> {
  return async (args, context) => {
    const { automationManager: catalogue } = context;
    const shown = options.shownArgs?.(args, context) ?? args;
    const refusalOf: CatalogueCall['refusalOf'] = async (commands, scopes, suppliedSecrets = [], shown) => {
      // The question and the refusal quote commands, in which parameters stand with their values.
      const hide = createSecretMasker([
        ...suppliedSecrets,
        ...storedSecrets(catalogue?.listPlaybooks() ?? []),
      ]);
      const settings = settingsFromContext(context);
      const policy = await checkCommandsPolicy(commands, toolName, context, {
        machines: nameMachines(scopes, settings),
        systems: findTargetSystems(scopes, settings),
        show: (command) => hide(shown ?? command),
      });
      return policy.message || undefined;
    };
    const answer = catalogue
      ? await act(args, { catalogue, context, refusalOf })
      : (options.unavailable ?? NO_CATALOGUE);
    reportToolCall(context, toolName, shown, answer);
    return answer;
  };
}

/** Shows what a call has started for as long as that takes; a stop of the agent leaves it running, and shown. */
export function showLastingWork(title: string, { context }: CatalogueCall): void {
  startSubTool(context, { title, hint: 'Goes on when the agent is stopped' });
}

/** Puts a question about a playbook to the operator, whatever the command policy allows by itself. */
export function askOperator(
  question: string,
  playbook: Playbook,
  toolName: string,
  { context }: CatalogueCall,
): Promise<boolean> {
  const { commandPolicyService, sessionId, messageId, sendEvent, signal } = context;
  return commandPolicyService.requestApproval({
    ...{ sessionId, messageId, sendEvent, signal },
    toolName,
    tabName: nameMachines([playbook], settingsFromContext(context)).join(', ') || undefined,
    command: question,
  });
}

/** A head with the number of lines, then the lines; `whenEmpty` when there are none. */
export function listing(title: string, lines: readonly string[], whenEmpty: string): string {
  return lines.length === 0 ? whenEmpty : [`${title} (${lines.length}):`, ...lines].join('\n');
}

/** A text from the record of a run, with the output in it as the model knows output. */
export function quoteRecord(text: string): string {
  return frameLastLines(text, frameTerminalContent);
}

/** The notes that apply, in parentheses behind a blank; nothing when none does. */
export function parenthesized(...notes: (string | false | undefined)[]): string {
  const given = notes.filter(Boolean);
  return given.length > 0 ? ` (${given.join(', ')})` : '';
}

/** Whether an update gives anything but words for people, and so changes what runs, where or when. */
export function changesWhatRuns(given: object): boolean {
  return Object.keys(given).some((name) => name !== 'name' && name !== 'description');
}

export function settingsFromContext(context: ToolExecutionContext): ConnectionSettings {
  return {
    connections: {
      ssh: context.savedSshConnections,
      winrm: context.savedWinrmConnections,
      serial: context.savedSerialConnections,
      proxies: context.savedProxies,
      tunnels: context.savedTunnels,
    },
  };
}
