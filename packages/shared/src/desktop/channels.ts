import type { Pushes } from '../gateway/pushes.ts';
import { AGENT_GROUPS, type AgentPushes, type AgentRequests } from './agent.ts';
import { CHAT_GROUPS, type ChatPushes, type ChatRequests } from './chats.ts';
import { FILESYSTEM_GROUPS, type FilesystemPushes, type FilesystemRequests } from './filesystem.ts';
import { MONITOR_GROUPS, type MonitorPushes, type MonitorRequests } from './monitor.ts';
import { REPORT_GROUPS, type ReportRequests } from './reports.ts';
import { SETTINGS_GROUPS, type SettingsPushes, type SettingsRequests } from './settings.ts';
import { SYSTEM_GROUPS, type SystemPushes, type SystemRequests } from './system.ts';
import { TERMINAL_GROUPS, type TerminalPushes, type TerminalRequests } from './terminal.ts';
import { TOOLING_GROUPS, type ToolingRequests } from './tooling.ts';
import { UNSAVED_TEXT_GROUPS, type UnsavedTextRequests } from './unsavedTexts.ts';
import { WINDOW_GROUPS, type WindowPushes, type WindowRequests } from './windows.ts';

/** What a page can ask of the desktop host, by channel: the arguments, and the answer. */
export interface PageRequests
  extends AgentRequests,
    ChatRequests,
    FilesystemRequests,
    MonitorRequests,
    ReportRequests,
    SettingsRequests,
    SystemRequests,
    TerminalRequests,
    ToolingRequests,
    UnsavedTextRequests,
    WindowRequests {}

/** What the desktop host tells a page unasked, by channel. */
export interface PagePushes
  extends Pushes,
    AgentPushes,
    ChatPushes,
    FilesystemPushes,
    MonitorPushes,
    SettingsPushes,
    SystemPushes,
    TerminalPushes,
    WindowPushes {}

export type RequestChannel = keyof PageRequests;
export type PagePushChannel = keyof PagePushes;
export type ArgumentsOf<Channel extends RequestChannel> = Parameters<PageRequests[Channel]>;
export type AnswerOf<Channel extends RequestChannel> = ReturnType<PageRequests[Channel]>;

/** The members of the bridge object and their channels. One whose name begins with "on" subscribes to a push. */
export const BRIDGE_GROUPS = {
  ...SYSTEM_GROUPS,
  ...WINDOW_GROUPS,
  ...SETTINGS_GROUPS,
  ...REPORT_GROUPS,
  ...TERMINAL_GROUPS,
  ...FILESYSTEM_GROUPS,
  ...MONITOR_GROUPS,
  ...AGENT_GROUPS,
  ...CHAT_GROUPS,
  ...TOOLING_GROUPS,
  ...UNSAVED_TEXT_GROUPS,
} satisfies Record<string, Record<string, RequestChannel | PagePushChannel>>;
