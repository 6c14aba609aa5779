import type { KeyHolder } from '../../terminal/tabs/findKeyHolder.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import type { ToolTab } from './toolTabs.ts';

type Terminals = Pick<ToolExecutionContext, 'terminalService'>;

/** A tab as the user and the model are told where something happens. */
export interface PlacedTab extends ToolTab {
  /** The name alone, unless another program than the tab's shell has the keys: "Local, in `ssh db-01`". */
  place: string;
}

/** The tab with where goes what is typed into it. The programs of start files have ended before a command is typed. */
export async function placeCommands(
  { terminalService, signal }: Terminals & Pick<ToolExecutionContext, 'signal'>,
  tab: ToolTab,
): Promise<PlacedTab & { keyHolder: KeyHolder | undefined }> {
  await terminalService.untilStarted(tab.id, signal);
  const keyHolder = await terminalService.getKeyHolder(tab.id);
  return { ...tab, place: keyHolder ? `${tab.name}, in ${nameOf(keyHolder)}` : tab.name, keyHolder };
}

/** The tab with whose files it has: those of its own machine, wherever its commands go. */
export async function placeFiles({ terminalService }: Terminals, tab: ToolTab): Promise<PlacedTab> {
  const holder = await terminalService.getKeyHolder(tab.id);
  return { ...tab, place: holder?.takesCommands ? `${tab.name}, not in ${nameOf(holder)}` : tab.name };
}

function nameOf({ program }: KeyHolder): string {
  return program ? `\`${program}\`` : 'another program';
}

/** Stands before the answer to a command where its output alone would be taken for that of the tab's own machine. */
export function noteCommandPlace({ place, name }: PlacedTab): string {
  if (place === name) return '';
  return `[Note: This went to ${place}. File tools work on the files of the tab's own machine instead.]\n`;
}

/** Stands before the answer of a file tool where the model may mean the files that its commands see. */
export function noteFilePlace({ terminalService }: Terminals, { id, place, name }: PlacedTab): string {
  if (place === name) return '';
  const machine = terminalService.getDisplayTerminals().find((tab) => tab.id === id)?.systemInfo?.hostname;
  return `[Note: This is a file of ${machine ?? "the tab's own machine"}: on ${place}. Commands in this tab may see others.]\n`;
}
