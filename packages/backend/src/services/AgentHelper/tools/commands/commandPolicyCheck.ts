import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision } from '@tovrel/shared/tools/commandPolicy.ts';
import { readLine } from '../../../../command-lines/readLine.ts';
import { abortIfNeeded } from '../../../../util/async/abort.ts';
import { C0_CHAR_BY_NAME } from '../../catalogue/controlCharacters.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { placeCommands } from '../tabPlaces.ts';
import type { ToolTab } from '../toolTabs.ts';
import { describeKeys, readTypedKeys } from './readTypedKeys.ts';

export interface CommandPolicyCheckResult {
  allowed: boolean;
  /** Why not; the tool's answer to the model. */
  message: string;
}

/** A line that the policy takes for one that may run anything. */
export const ANY_LINE = `\n${C0_CHAR_BY_NAME.get('DLE')}`;

interface Question {
  /** Where it would run: the user is asked for these, and on Windows the same words are another command. */
  tabs?: readonly ToolTab[];
  /** The same by their names, for machines on which a tab is still to be opened, and for what is not typed into one. */
  machines?: readonly string[];
  /** What reads the commands there. */
  systems?: readonly (LineSystem | undefined)[];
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
  { tabs = [], machines, systems: known = [], show = (command) => command }: Question = {},
): Promise<CommandPolicyCheckResult> {
  const { sessionId, messageId, sendEvent, signal, commandPolicyService, terminalService } = context;
  abortIfNeeded(signal);
  const lines = commands.join('\n');
  const ofTabs = tabs.flatMap(({ id }) => terminalService.getLineSystems(id, lines));
  const systems = new Set([...ofTabs, ...known]);
  if (systems.size === 0) systems.add(undefined);
  const asked = new Set<string>();
  for (const os of systems) {
    for (const command of new Set(commands)) {
      const evaluate = (line: string) => commandPolicyService.evaluate(line, context.commandPolicyMode, os);
      const decision = await evaluate(command);
      abortIfNeeded(signal);
      if (decision === 'deny') {
        const refused = await findRefused(command, os, evaluate);
        return { allowed: false, message: `Command blocked by policy: ${show(refused)}` };
      }
      if (decision !== 'allow') asked.add(show(command));
    }
  }
  if (asked.size === 0) return { allowed: true, message: '' };
  const shownCommand = [...asked].join('\n');
  const findPlaces = () => Promise.all((machines ? [] : tabs).map((tab) => placeCommands(context, tab)));
  const placed = await findPlaces();
  const places = (machines ?? placed.map(({ place }) => place)).join(', ');
  const closedIds = new Set<string>();
  const stopListening = terminalService.onTerminalClosed((id) => closedIds.add(id));
  const approved = await commandPolicyService
    .requestApproval({
      sessionId,
      messageId,
      command: shownCommand,
      toolName,
      tabName: places || undefined,
      sendEvent,
      signal,
    })
    .finally(stopListening);
  if (!approved) return { allowed: false, message: `User rejected command: ${shownCommand}` };
  // Remote clients choose ids, so another machine may have the one of a closed tab by now.
  const replaced = tabs.find(({ id }) => closedIds.has(id) && terminalService.getTerminalConfig(id));
  if (replaced) {
    const message = `Nothing was run: "${replaced.name}" was closed, and another tab has its id now.`;
    return { allowed: false, message };
  }
  // Somebody may have left a machine or gone to another one while the question stood.
  const current = await findPlaces();
  const hasMoved = current.some(
    ({ keyHolder }, index) => keyHolder?.identity !== placed[index]!.keyHolder?.identity,
  );
  if (!hasMoved) return { allowed: true, message: '' };
  for (const { id } of tabs) terminalService.chatLearnsPlace(id, sessionId);
  const currentPlaces = current.map(({ place }) => place).join(', ');
  // Two databases are both called `psql`.
  const elsewhere = currentPlaces === places ? 'in another program there' : `on ${currentPlaces}`;
  return {
    allowed: false,
    message: `Nothing was run: the user allowed it on ${places}, and meanwhile it would run ${elsewhere}.`,
  };
}

/** What of the line is refused by itself, so that the model sees what to leave out; all of it when nothing is. */
async function findRefused(
  line: string,
  os: LineSystem | undefined,
  evaluate: (line: string) => Promise<CommandPolicyDecision>,
): Promise<string> {
  const { commands } = readLine(line, os);
  if (commands.length === 1) return line;
  const texts = commands.filter(({ isHarmless }) => !isHarmless).map(({ written }) => written[0]!.join(' '));
  const refused: string[] = [];
  const nothing = os === 'windows' ? '$null' : 'true';
  for (const text of [...new Set(texts)].sort((a, b) => a.length - b.length)) {
    // A command is also refused for one in its substitutions, which stands before it.
    const ownText = refused.reduceRight((rest, other) => rest.replaceAll(other, nothing), text);
    if (text && (await evaluate(ownText)) === 'deny') refused.push(text);
  }
  return refused.join('\n') || line;
}

/** The last line of a screen on which a nested shell asks for the rest of a command. */
const CONTINUED_LINE = /(?:^|\n)(?:[a-z]*quote|heredoc|pipe|cmd\w+)?>>?(?: .*)?$/;

const MAY_RUN_OTHER =
  'A shell may run something else than is written here: an earlier line, or one that these keys complete, change or continue.';

/** The same for keys, which are judged with what stands on their line before them. */
export async function checkTypedKeys(
  keys: string,
  tab: ToolTab,
  context: ToolExecutionContext,
): Promise<CommandPolicyCheckResult> {
  const { terminalService, commandPolicyService, commandPolicyMode: mode } = context;
  const begun = terminalService.getBegunLine(tab.id);
  const place = terminalService.getCommandPlace(tab.id);
  const screen = terminalService.getRecentOutput(tab.id).trimEnd();
  const isContinued = begun.isContinued || CONTINUED_LINE.test(screen);
  const { lines, mayRunOther } = readTypedKeys({ ...begun, isContinued }, keys);
  // What a program has kept off the screen may be a password.
  const shown = describeKeys((screen.includes(begun.keys) ? begun.keys : '…') + keys);
  const [os] = terminalService.getLineSystems(tab.id);
  const isRefused =
    mayRunOther && mode === 'safe' && (await commandPolicyService.evaluate(ANY_LINE, mode, os)) !== 'allow';
  if (isRefused) {
    return { allowed: false, message: `Command blocked by policy: ${shown}\n${MAY_RUN_OTHER}` };
  }
  const result = await checkCommandPolicy(mayRunOther ? lines + ANY_LINE : lines, 'write_stdin', context, {
    tabs: [tab],
    show: () => (mayRunOther ? `${shown}\n${MAY_RUN_OTHER}` : shown),
  });
  const now = terminalService.getCommandPlace(tab.id);
  const hasSentLine = now !== undefined && now.sentLines !== place?.sentLines;
  if (!result.allowed || (!hasSentLine && terminalService.getBegunLine(tab.id).keys === begun.keys))
    return result;
  terminalService.chatLearnsPlace(tab.id, context.sessionId);
  return {
    allowed: false,
    message: 'Nothing was sent: somebody has typed into the tab meanwhile. Read it again.',
  };
}
