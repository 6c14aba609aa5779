import type { BufferDelta } from '../terminals/BufferDelta.ts';
import type { TabConfig } from '../terminals/connectionConfigs.ts';
import type { TabScreen } from '../terminals/TabScreen.ts';
import type { RenderableTerminal } from '../terminals/terminals.ts';

/** A tab as "terminal:list" tells it. */
export interface DesktopTerminal extends RenderableTerminal {
  /** Names the tab's machine; absent when that cannot be monitored. */
  monitorIdentity?: string;
}

/** Something happened after which a terminal may have to be fitted anew. */
export interface TerminalRecoveryHint {
  reason: 'resume' | 'unlock-screen' | 'display-metrics-changed';
}

/** A command that runs in a tab's shell, whoever has started it. */
export interface RunningCommand {
  terminalId: string;
  /** Empty where the machine does not tell. */
  command: string;
}

export interface TerminalRequests {
  'terminal:list'(): { terminals: DesktopTerminal[] };
  'terminal:listRunningCommands'(): RunningCommand[];
  'terminal:createTab'(config: TabConfig): { id: string };
  /** The window is drawn: restored tabs that have waited for that get their shells, the shown ones first. */
  'terminal:startWaiting'(shownIds: string[]): void;
  'terminal:reconnect'(terminalId: string): { id: string };
  'terminal:setTitle'(terminalId: string, title: string): void;
  'terminal:write'(terminalId: string, data: string): void;
  /** Answers the tabs that received the text. */
  'terminal:writeBroadcast'(terminalIds: string[], data: string, originId?: string): string[];
  'terminal:writePaths'(terminalId: string, paths: string[]): void;
  'terminal:resize'(terminalId: string, cols: number, rows: number): void;
  /** Whether closing the tabs would end a process or lose typed text. */
  'terminal:holdWork'(terminalIds: string[]): boolean;
  'terminal:kill'(terminalId: string): void;
  'terminal:setSelection'(terminalId: string, selectionText: string): void;
  /** Where an emulator begins; null when the tab has not shown anything yet. */
  'terminal:getScreen'(terminalId: string): TabScreen | null;
  'terminal:getBufferDelta'(terminalId: string, fromOffset: number): BufferDelta;
  'terminal:generateCommandDraft'(terminalId: string, prompt: string, profileId: string): { command: string };
}

export interface TerminalPushes {
  'terminal:recoveryHint': TerminalRecoveryHint;
}

export const TERMINAL_GROUPS = {
  terminal: {
    list: 'terminal:list',
    listRunningCommands: 'terminal:listRunningCommands',
    createTab: 'terminal:createTab',
    startWaiting: 'terminal:startWaiting',
    reconnect: 'terminal:reconnect',
    setTitle: 'terminal:setTitle',
    write: 'terminal:write',
    writeBroadcast: 'terminal:writeBroadcast',
    writePaths: 'terminal:writePaths',
    resize: 'terminal:resize',
    holdWork: 'terminal:holdWork',
    kill: 'terminal:kill',
    setSelection: 'terminal:setSelection',
    getScreen: 'terminal:getScreen',
    getBufferDelta: 'terminal:getBufferDelta',
    generateCommandDraft: 'terminal:generateCommandDraft',
    /** A page that falls behind misses output: the next chunk then begins after the end of the one before. */
    onData: 'terminal:data',
    onExit: 'terminal:exit',
    onResized: 'terminal:resized',
    onTabsUpdated: 'terminal:tabs',
    onRecoveryHint: 'terminal:recoveryHint',
  },
} as const;
