import { join } from 'node:path';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { mapChanged } from '../../../util/mapChanged.ts';
import { PASS_CHAT_HISTORY_TAG } from '../../AgentHelper/messageTags.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import type { ChatHistoryService } from '../../history/ChatHistoryService.ts';
import { PassChatTempExportService } from '../passChat/PassChatTempExportService.ts';

const log = logger('AgentService_v2');

/** Marks a summary that was made without a model and names an export of the history it stands for. */
export const FALLBACK_COMPACTION_FLAG_KEY = 'fallback_compaction';

const BRANCH_EXPORT_TITLE = 'Branch fallback compaction history';

/** The exports that such summaries name; they live as long as their session. */
export function getFallbackCompactionHistoryExportService(
  history: ChatHistoryService,
): PassChatTempExportService {
  return new PassChatTempExportService({
    baseDir: join(history.directory, 'fallback-compaction-history'),
    maxFiles: null,
    groupBySession: true,
  });
}

/** The newest summary with an export: its place in the history, and the file that holds what stands before it. */
export function findNewestExport(
  messages: readonly ChatMessage[],
): { index: number; path: string } | undefined {
  const index = messages.findLastIndex((message) => listExportPaths(message).length > 0);
  return index === -1 ? undefined : { index, path: listExportPaths(messages[index]!)[0]! };
}

/** Gives a branch its own copies of the exports that its summaries name; what cannot be copied stays as it is. */
export function rewriteFallbackCompactionExportsForBranch(
  history: ChatHistoryService,
  messages: readonly ChatMessage[],
  sourceSessionId: string,
  branchSessionId: string,
): readonly ChatMessage[] {
  const exports = getFallbackCompactionHistoryExportService(history);
  const copies = new Map<string, string>();
  // The advice on how to read a file names it as well, and each file names the one before.
  const nameCopies = (text: string) =>
    Array.from(copies).reduce((renamed, [path, copy]) => renamed.replaceAll(path, () => copy), text);
  return mapChanged(messages, (message) => {
    for (const path of listExportPaths(message)) {
      const markdown = exports.readManagedMarkdownSync(path, sourceSessionId);
      if (markdown === undefined) continue;
      try {
        const input = {
          sessionId: branchSessionId,
          title: BRANCH_EXPORT_TITLE,
          markdown: nameCopies(markdown),
        };
        copies.set(path, exports.exportMarkdownSync(input));
      } catch (error) {
        log.warn(`Failed to copy ${path} for a branch; it still names the original:`, error);
      }
    }
    const { content } = message.data;
    if (typeof content !== 'string' || listExportPaths(message).length === 0) return message;
    const renamed = nameCopies(content);
    return renamed === content ? message : TokenManager.cloneMessageWithPatch(message, { content: renamed });
  });
}

/** Deletes the exports that only messages which are gone have named. */
export function deleteUnreferencedManagedFallbackExports(
  history: ChatHistoryService,
  sessionId: string,
  earlierMessages: readonly ChatMessage[],
  keptMessages: readonly ChatMessage[],
): void {
  const exports = getFallbackCompactionHistoryExportService(history);
  const collectPaths = (messages: readonly ChatMessage[]) =>
    new Set(
      messages
        .flatMap(listExportPaths)
        .map((path) => exports.resolveManagedExportPath(path, sessionId))
        .filter((path) => path !== undefined),
    );
  for (const path of collectPaths(earlierMessages).difference(collectPaths(keptMessages))) {
    exports.deleteManagedExportPath(path, sessionId);
  }
}

/** The paths that a fallback summary names, as it writes them. */
function listExportPaths({ data }: ChatMessage): string[] {
  const { content, additional_kwargs: marks } = data;
  if (
    marks?.[FALLBACK_COMPACTION_FLAG_KEY] !== true ||
    marks[TokenManager.LAST_COMPACTION_FLAG_KEY] !== true
  ) {
    return [];
  }
  if (typeof content !== 'string' || !content.includes(PASS_CHAT_HISTORY_TAG)) return [];
  const paths = Array.from(content.matchAll(/Markdown Export Path: (.*)/g), ([, path]) => path!.trim());
  return [...new Set(paths)].filter((path) => path !== '');
}
