import { realpath, stat } from 'node:fs/promises';
import { createAgentBridge } from '@tovrel/backend/services/Gateway/bridges/createAgentBridge.ts';
import { writeWholeFile } from '@tovrel/backend/util/disk/writeWholeFile.ts';
import { truncateUtf8 } from '@tovrel/backend/util/text/truncateUtf8.ts';
import type { HistoryExportMode } from '@tovrel/shared/chat/chatSessions.ts';
import type { ShellPage } from '../shell/DesktopShell.ts';
import type { RequestContext } from './Collaborators.ts';

const FORMATS = {
  simple: { title: 'Export Conversation (Markdown)', name: 'Markdown', extension: 'md' },
  detailed: { title: 'Export Conversation History', name: 'JSON', extension: 'json' },
};

/** A title is a whole first message; a file name has 255 bytes, with the time and the extension. */
const MAX_TITLE_BYTES = 200;

/** Writes a conversation, with a run in progress to its end, into a file that the user picks. */
export async function exportHistory(
  { shell, gatewayService, agentService, uiHistoryService }: RequestContext,
  page: ShellPage,
  sessionId: string,
  mode: HistoryExportMode,
): Promise<void> {
  const conversations = createAgentBridge(gatewayService, agentService, uiHistoryService);
  const { mode: _, ...document } = await conversations.exportHistory(sessionId, mode);
  const { title, name, extension } = FORMATS[mode];
  const defaultName = `${safeFileBaseName(document.title)}_${formatTimestamp(new Date())}.${extension}`;
  const filters = [
    { name, extensions: [extension] },
    { name: 'All Files', extensions: ['*'] },
  ];
  const path = await shell.showSaveDialog({ title, defaultName, filters }, page);
  if (!path) return;
  const replaced = await realpath(path).catch(() => undefined);
  const text = ('content' in document && document.content) || JSON.stringify(document, null, 2);
  await writeWholeFile(replaced ?? path, text, replaced ? (await stat(replaced)).mode : undefined);
}

/** A name that every system's files may have. */
export function safeFileBaseName(title: string): string {
  const plain = truncateUtf8(title.trim(), MAX_TITLE_BYTES)
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')
    .replace(/\s+/g, ' ');
  return plain.replace(/^[. ]+|[. ]+$/g, '') || 'conversation';
}

/** Local time as 2025-03-07_09-05-01. */
function formatTimestamp(time: Date): string {
  const dashed = (...fields: number[]) => fields.map((field) => String(field).padStart(2, '0')).join('-');
  return `${dashed(time.getFullYear(), time.getMonth() + 1, time.getDate())}_${dashed(time.getHours(), time.getMinutes(), time.getSeconds())}`;
}
