/*
 * Builds the palette's commands from what the two stores hold at the moment of the call. Saved
 * connections come first, and the broadcast entries stand among the fixed commands. Labels and
 * hints are finished texts, while each `run` calls back into the store it was built from. The list
 * must therefore be built again before it can show a changed state.
 */
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import {
  Activity,
  Cable,
  Clock,
  FileCode,
  FolderTree,
  LayoutDashboard,
  type LucideIcon,
  Monitor,
  Radio,
  Server,
  Settings,
  Upload,
} from 'lucide-react';
import type { BroadcastStore } from './state/broadcastStore.ts';

/** Dispatched on the document; the root view answers it with a file chooser. */
export const PUTTY_IMPORT_EVENT = 'tovrel:putty-import';

export interface PaletteItem {
  /**
   * The prefix keeps entries of different kinds apart when their own ids are equal, as with
   * `ssh-1` and `serial-1`.
   */
  id: string;
  /** The only text that the query searches. */
  label: string;
  /**
   * A host found only here, and not in the name, does not make a query match.
   */
  hint?: string;
  icon: LucideIcon;
  run(): unknown;
}

/** What the palette needs of the window's root store. */
export interface PaletteStore {
  /**
   * Null settings and missing parts are allowed: they give no saved connections, and logging
   * counts as off.
   */
  readonly settings: Partial<Pick<BackendSettings, 'connections' | 'sessionLogging'>> | null;
  readonly terminalTabs: readonly { id: string; title: string }[];
  /**
   * The answer goes straight on to `pickTerminal`, null included.
   */
  createSshTab(entryId: string): string | null;
  createWinrmTab(entryId: string): string | null;
  createSerialTab(entryId: string): string | null;
  /** Gives a terminal tab the keys. */
  pickTerminal(id: string | null): void;
  openConnections(): void;
  openDashboard(): void;
  openSettings(): void;
  setSessionLoggingEnabled(enabled: boolean): unknown;
}

/** Every command of the palette, in the order in which it shows them. */
export function paletteItems(store: PaletteStore, broadcast: BroadcastStore): PaletteItem[] {
  const isLogging = store.settings?.sessionLogging?.enabled === true;
  // Scripts and scheduled tasks share this with the first command: all three open the same panel.
  const openConnections = () => store.openConnections();
  return [
    ...savedConnectionItems(store),
    { id: 'connections', label: 'Open Connections', icon: FolderTree, run: openConnections },
    { id: 'dashboard', label: 'Open Dashboard', icon: LayoutDashboard, run: () => store.openDashboard() },
    { id: 'settings', label: 'Open Settings', icon: Settings, run: () => store.openSettings() },
    {
      id: 'toggle-logging',
      label: isLogging ? 'Session logging: On (turn off)' : 'Session logging: Off (turn on)',
      hint: 'from the next start on',
      icon: Activity,
      // The value is fixed when the list is built. Running the same item twice sets the same state
      // twice instead of flipping it back.
      run: () => store.setSessionLoggingEnabled(!isLogging),
    },
    ...broadcastItems(store, broadcast),
    {
      id: 'goto-scripts',
      label: 'Go to Scripts',
      hint: 'Connections panel',
      icon: FileCode,
      run: openConnections,
    },
    {
      id: 'goto-tasks',
      label: 'Go to Scheduled Tasks',
      hint: 'Connections panel',
      icon: Clock,
      run: openConnections,
    },
    {
      id: 'putty-import',
      label: 'Import PuTTY sessions…',
      hint: '.reg file',
      icon: Upload,
      // The event carries no data, and without a listener on the document nothing happens.
      run: () => document.dispatchEvent(new Event(PUTTY_IMPORT_EVENT)),
    },
  ];
}

function savedConnectionItems(store: PaletteStore): PaletteItem[] {
  // The defaults cover null settings, missing connections and a missing list of one kind alike.
  const { ssh = [], winrm = [], serial = [] } = store.settings?.connections ?? {};
  return [
    ...ssh.map(({ id, name, host }) => ({
      id: `ssh-${id}`,
      label: `Open SSH: ${name}`,
      hint: host,
      icon: Server,
      // The tab has to exist first, since its new id is what `pickTerminal` takes.
      run: () => store.pickTerminal(store.createSshTab(id)),
    })),
    ...winrm.map(({ id, name, host }) => ({
      id: `winrm-${id}`,
      label: `Open WinRM: ${name}`,
      hint: host,
      icon: Monitor,
      run: () => store.pickTerminal(store.createWinrmTab(id)),
    })),
    ...serial.map(({ id, name, path }) => ({
      id: `serial-${id}`,
      label: `Open Serial: ${name}`,
      hint: path,
      icon: Cable,
      run: () => store.pickTerminal(store.createSerialTab(id)),
    })),
  ];
}

function broadcastItems(store: PaletteStore, broadcast: BroadcastStore): PaletteItem[] {
  // The switch is listed even when no tab is open; the tabs add one entry each, named by id when
  // the title is empty.
  return [
    {
      id: 'broadcast-toggle',
      label: broadcast.enabled
        ? `Broadcast input: On (${broadcast.activeMemberIds.length} targets) — turn off`
        : 'Broadcast input: Off (turn on)',
      hint: 'send keystrokes to multiple terminals',
      icon: Radio,
      run: () => broadcast.toggle(),
    },
    ...store.terminalTabs.map(({ id, title }) => ({
      id: `broadcast-member-${id}`,
      label: `${broadcast.isMember(id) ? '✓ ' : ''}Broadcast group: ${title || id}`,
      hint: broadcast.isMember(id) ? 'in group — remove' : 'add to group',
      icon: Radio,
      // The same call adds and removes, so the entry's id stays the same while its label and hint
      // change with the membership.
      run: () => broadcast.toggleMember(id),
    })),
  ];
}
