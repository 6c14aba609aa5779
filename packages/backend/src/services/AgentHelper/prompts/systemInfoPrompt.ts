import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { SavedSshConnection, SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import type { TerminalRecord, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { SYS_INFO_MARKER } from '../messageTags.ts';
import { TokenManager } from '../TokenManager.ts';
import { extractText } from '../utils/messages/messageText.ts';

export interface SystemInfoOptions {
  isTerminalReconnectable?: (terminalId: string) => boolean;
  savedSshConnections?: readonly SavedSshConnection[];
  savedWinrmConnections?: readonly SavedWinrmConnection[];
  /** What the model still sees of earlier such texts, in their order. What stands there unchanged is not said again. */
  told?: readonly string[];
  /** The room for each list of saved connections, in characters. */
  maxListChars?: number;
}

type Tab = Pick<TerminalRecord, 'id' | 'title' | 'type' | 'lastExitCode' | 'systemInfo'> &
  Partial<Pick<TerminalRecord, 'runtimeState' | 'isInitializing'>>;

interface SavedList {
  heading: string;
  /** What the heading goes on with where the connections are listed. */
  usage: string;
  entries: readonly string[];
  tool: string;
}

const TABS_HEADING = 'Available Terminal Tabs:';
const SSH_HEADING = 'Saved SSH Connections';
const WINRM_HEADING = 'Saved WinRM Connections';
const UNCHANGED = 'All else is as it was last told to you.';

/** Tells the model its workspace: the session, the open tabs with their machines, and what it can open. */
export function createSystemInfoPromptText(
  tabs: readonly Tab[],
  sessionId: string,
  options: SystemInfoOptions = {},
): string {
  const { told = [], maxListChars = Number.POSITIVE_INFINITY } = options;
  const tabLines = tabs.map((tab) => describeTab(tab, options.isTerminalReconnectable?.(tab.id) ?? false));
  const lists: SavedList[] = [
    {
      heading: SSH_HEADING,
      usage: '(open with the open_terminal_tab tool by Name or ID):',
      entries: (options.savedSshConnections ?? []).map(describeSshConnection),
      tool: 'manage_ssh_connection',
    },
    {
      heading: WINRM_HEADING,
      usage: '(open with the open_terminal_tab tool by Name or ID; command/response mode):',
      entries: (options.savedWinrmConnections ?? []).map(describeWinrmConnection),
      tool: 'manage_winrm_connection',
    },
  ];
  const parts = [
    { heading: TABS_HEADING, text: [TABS_HEADING, ...(tabs.length > 0 ? tabLines : [''])].join('\n') },
    ...lists.map((list) => ({ heading: list.heading, text: describeList(list, maxListChars) })),
  ];
  const news = parts.flatMap(({ heading, text }) => {
    const last = findLastPart(told, heading);
    const isKnown = last === undefined ? text === `${heading}: none` : text.trimEnd() === last;
    return isKnown ? [] : [text];
  });
  return [
    SYS_INFO_MARKER,
    `Your sessionId for this conversation is ${sessionId}`,
    ...news,
    ...(told.length > 0 && news.length < parts.length ? [UNCHANGED] : []),
  ].join('\n');
}

/** The texts in a history that tell the workspace: those before requests, and the summaries that stand for some. */
export function listToldSystemInfo(messages: readonly ChatMessage[]): string[] {
  return messages.flatMap((message) => {
    const text = message.type === 'human' ? extractText(message.data.content) : '';
    return text.startsWith(SYS_INFO_MARKER) || TokenManager.hasLastCompactionFlag(message) ? [text] : [];
  });
}

/** What a summary must say of the workspace, since the model no longer sees where it was told, nor is told it again. */
export function recallSystemInfo(hidden: readonly string[], visible: readonly string[]): string {
  const parts = [TABS_HEADING, SSH_HEADING, WINRM_HEADING].flatMap((heading) =>
    findLastPart(visible, heading) === undefined ? (findLastPart(hidden, heading) ?? []) : [],
  );
  return parts.length > 0 ? ['\n\nYour workspace, as it was last told to you:', ...parts].join('\n') : '';
}

/** The heading's line and the whole list below it, where the newest of the texts has them. */
function findLastPart(texts: readonly string[], heading: string): string | undefined {
  const part = new RegExp(`\\n(${heading}.*(?:\\n- .*)*)`);
  return texts.map((text) => part.exec(text)?.[1]).findLast((found) => found !== undefined);
}

function describeList({ heading, usage, entries, tool }: SavedList, maxChars: number): string {
  if (entries.length === 0) return `${heading}: none`;
  const text = [`${heading} ${usage}`, ...entries].join('\n');
  if (text.length <= maxChars) return text;
  return `${heading}: ${entries.length}, too many to be listed here. ${tool} with action="list" lists them, and open_terminal_tab opens one by Name or ID.`;
}

export function prependSystemInfoToUserInput(
  userInputContent: string,
  tabs: readonly Tab[],
  sessionId: string,
  options?: SystemInfoOptions,
): string {
  return `${createSystemInfoPromptText(tabs, sessionId, options)}\n\n${userInputContent}`;
}

function describeTab(tab: Tab, reconnectable: boolean): string {
  const state = tab.runtimeState ?? (tab.isInitializing ? 'initializing' : 'unknown');
  const exitCode = typeof tab.lastExitCode === 'number' ? `, LastExitCode: ${tab.lastExitCode}` : '';
  const reconnect = reconnectable ? ', Reconnectable: true' : '';
  const machine = tab.systemInfo ? ` ${describeMachine(tab.systemInfo)}` : '';
  return `- ID: ${tab.id}, Name: ${tab.title}, Type: ${tab.type}, State: ${state}${exitCode}${reconnect}${machine}`;
}

function describeMachine({ os, release, arch, hostname, isRemote }: TerminalSystemInfo): string {
  const place = isRemote ? 'Remote' : 'Local';
  return `(OS: ${os}, Release: ${release}, Arch: ${arch}, Hostname: ${hostname}, ${place})`;
}

function describeSshConnection(connection: SavedSshConnection): string {
  const { algorithmsPreset: preset } = connection;
  const algorithms = preset && preset !== 'modern' ? `, Algorithms: ${preset}` : '';
  return describeSavedConnection(connection) + algorithms;
}

function describeWinrmConnection(connection: SavedWinrmConnection): string {
  return describeSavedConnection(connection) + (connection.transport ? `, ${connection.transport}` : '');
}

function describeSavedConnection(connection: SavedSshConnection | SavedWinrmConnection): string {
  const { name, id, host, port, username } = connection;
  return `- Name: ${name || id}, ID: ${id}, Host: ${host}:${port}, User: ${username}`;
}
