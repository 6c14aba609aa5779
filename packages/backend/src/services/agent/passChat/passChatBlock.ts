import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { compactSingleLine } from '../../../util/text/clipText.ts';
import { singleLine } from '../../../util/text/singleLine.ts';
import { PASS_CHAT_HISTORY_TAG, PASS_CHAT_LOCAL_PATH_SCOPE } from '../../AgentHelper/messageTags.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';

export const FALLBACK_COMPACTION_TITLE_MAX_CHARS = 240;

export interface PassChatExport {
  title: string;
  sessionId: string;
  filePath: string;
  instruction: string;
  safety: string;
}

/** Tells the model where a chat has been exported and how to read it. */
export function buildPassChatHistoryDetailBlock(
  { title, sessionId, filePath, instruction, safety }: PassChatExport,
  terminalService: TerminalService,
): string {
  return [
    PASS_CHAT_HISTORY_TAG,
    `Chat Title: ${compactSingleLine(title, FALLBACK_COMPACTION_TITLE_MAX_CHARS) || 'Conversation'}`,
    `Chat Session ID: ${sessionId}`,
    `Markdown Export Path: ${filePath}`,
    ...buildPassChatLocalReadGuidance(filePath, getPassChatLocalTerminalForRead(terminalService)),
    `Instruction: ${instruction}`,
    `Safety: ${safety}`,
    '',
  ].join('\n');
}

/** The export lies on this host: a model that reads it through a remote tab would find another file, or none. */
export function buildPassChatLocalReadGuidance(
  filePath: string,
  terminal: TerminalRecord | undefined,
): string[] {
  const scope = `Local Path Scope: ${PASS_CHAT_LOCAL_PATH_SCOPE}`;
  if (!terminal) {
    return [
      scope,
      'Recommended Local Terminal Tab: unavailable (no ready local terminal tab with filesystem access was found)',
      'Next Step: Do not read this path from a remote or current working tab. If you need the export, ask the user to create or select a local terminal tab.',
    ];
  }
  return [
    scope,
    `Recommended Local Terminal Tab: ${formatPassChatTerminalLabel(terminal)}`,
    `Recommended read_file args: tabIdOrName="${terminal.id}", filePath="${filePath}"`,
    'Shell Fallback: If you use shell commands instead, run them only in this local tab, not in a remote tab or the current working tab unless it is the same local tab.',
  ];
}

export function getPassChatLocalTerminalForRead(
  terminalService: TerminalService,
): TerminalRecord | undefined {
  return terminalService
    .getDisplayTerminals()
    .find(
      ({ id, type, capabilities }) =>
        type === 'local' &&
        capabilities.supportsFilesystem &&
        terminalService.getTerminalRuntimeSnapshot(id)?.canUseFilesystem,
    );
}

export function formatPassChatTerminalLabel({
  title,
  id,
  type,
}: Pick<TerminalRecord, 'title' | 'id' | 'type'>): string {
  return `${singleLine(title) || id} (id=${id}, type=${type})`;
}
