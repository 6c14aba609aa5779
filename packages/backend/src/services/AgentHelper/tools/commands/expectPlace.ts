import type { CommandPlace } from '../../../terminal/commands/CommandPlace.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import type { PlacedTab } from '../tabPlaces.ts';
import type { ToolTab } from '../toolTabs.ts';

/**
 * Where the chat's next command in the tab is meant to run: where its last one has ended. When it would run elsewhere now,
 * answers instead, once, why it does not run: "rm -r build" and "$DIR/*" mean something else there.
 */
export function expectPlace(
  context: ToolExecutionContext,
  { id, name, place: placedName }: PlacedTab,
): CommandPlace | string | undefined {
  const { terminalService, sessionId, hasUsedTab, dropFurtherCalls } = context;
  const expected = terminalService.expectPlace(id, {
    id: sessionId,
    hasUsedTab: () => hasUsedTab({ id, title: name }),
  });
  if (!expected?.move) return expected?.place;
  dropFurtherCalls?.();
  const { move, place } = expected;
  const directory = directoryOf(context, id);
  const within = typeof place.shell === 'number' ? 'another shell' : directory;
  const where = placedName === name ? `${name}, in ${within}` : placedName;
  const reason =
    move === 'new shell'
      ? describeNewShell(directory)
      : `Since the last command, somebody has run a line in the terminal tab, or a connection has ended. This one would run on ${where}.`;
  return `${reason} Nothing was run. Run the command again if it still fits.`;
}

/**
 * What the answer to a command that has ended the tab's shell says of the next one, where its chat goes on; nothing where
 * none has begun.
 */
export async function meetNewShell(
  context: ToolExecutionContext,
  { id }: ToolTab,
  ranAt: CommandPlace | undefined,
): Promise<string> {
  const { terminalService, sessionId, signal, dropFurtherCalls } = context;
  await terminalService.untilStarted(id, signal);
  if (terminalService.getCommandPlace(id)?.session === ranAt?.session) return '';
  dropFurtherCalls?.();
  terminalService.chatLearnsPlace(id, sessionId);
  return `\n${describeNewShell(directoryOf(context, id))}`;
}

function directoryOf({ terminalService }: ToolExecutionContext, id: string): string {
  return terminalService.getCwd(id) ?? 'its start directory';
}

function describeNewShell(directory: string): string {
  return `This tab has a new shell, since its last one has ended. It stands in ${directory}, without the variables that were set before.`;
}
