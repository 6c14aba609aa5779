import type { CommandPlace } from '../../../terminal/commands/CommandPlace.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import type { PlacedTab } from '../tabPlaces.ts';

/**
 * Where the chat's next command in the tab is meant to run: where its last one has ended. When it would run elsewhere now,
 * answers instead, once, why it does not run: "rm -r build" and "$DIR/*" mean something else there.
 */
export function expectPlace(
  { terminalService, sessionId, hasUsedTab, dropFurtherCalls }: ToolExecutionContext,
  { id, name, place: placedName }: PlacedTab,
): CommandPlace | string | undefined {
  const expected = terminalService.expectPlace(id, {
    id: sessionId,
    hasUsedTab: () => hasUsedTab({ id, title: name }),
  });
  if (!expected?.move) return expected?.place;
  dropFurtherCalls?.();
  const { move, place } = expected;
  const directory = terminalService.getCwd(id) ?? 'its start directory';
  const within = typeof place.shell === 'number' ? 'another shell' : directory;
  const where = placedName === name ? `${name}, in ${within}` : placedName;
  const reason =
    move === 'new shell'
      ? `This tab has a new shell, since its last one has ended. It stands in ${directory}, without the variables that were set before.`
      : `Since the last command, somebody has run a line in the terminal tab, or a connection has ended. This one would run on ${where}.`;
  return `${reason} Nothing was run. Run the command again if it still fits.`;
}
