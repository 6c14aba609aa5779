import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import { getTerminalConnectionCapabilities } from '@tovrel/shared/terminals/terminalConnections.ts';
import { resolveUniqueTerminalTitle } from '@tovrel/shared/terminals/terminalTitles.ts';
import { compareStructural } from 'mobx';
import { outlineConfig, type TerminalTab } from './TerminalTab.ts';

/**
 * The window's tabs after a list of the host. The list decides membership, order and state; the window keeps what
 * only it knows. Tabs that the host cannot know yet (`unlistedIds`) stay, after the listed ones. A tab that did not
 * change stays the same record, so that its views do not draw again.
 */
export function reconcileTabs(
  held: readonly TerminalTab[],
  listed: readonly DesktopTerminal[],
  unlistedIds: ReadonlySet<string>,
): TerminalTab[] {
  const heldById = new Map(held.map((tab) => [tab.id, tab]));
  const titles = new Set<string>();
  const allot = (wanted: string, earlier = '') => {
    const isFree = (title: string) => title !== '' && !titles.has(title);
    const title = [wanted, earlier].find(isFree) ?? resolveUniqueTerminalTitle(wanted, titles);
    titles.add(title);
    return title;
  };
  const tabs = listed.map((entry) => {
    const old = heldById.get(entry.id);
    return toTab({ ...entry, title: allot(entry.title.trim() || entry.id, old?.title) }, old);
  });
  for (const tab of held.filter(({ id }) => unlistedIds.has(id))) {
    const title = allot(tab.title);
    tabs.push({ ...tab, title, config: { ...tab.config, title } });
  }
  return tabs.map((tab) => {
    const old = heldById.get(tab.id);
    return old && compareStructural(old, tab) ? old : tab;
  });
}

function toTab(entry: DesktopTerminal, old: TerminalTab | undefined): TerminalTab {
  return {
    id: entry.id,
    title: entry.title,
    config: { ...old?.config, ...outlineConfig(entry, old?.config) },
    capabilities: getTerminalConnectionCapabilities(entry.type),
    connectionRef: old?.connectionRef ?? (entry.type === 'local' ? { type: 'local' } : undefined),
    runtimeState: entry.runtimeState,
    lastExitCode: entry.lastExitCode,
    reconnectState: entry.reconnectState,
    remoteOs: entry.remoteOs ?? old?.remoteOs,
    systemInfo: entry.systemInfo ?? old?.systemInfo,
    monitorIdentity: entry.monitorIdentity ?? old?.monitorIdentity,
  };
}
