import { buildAutoSessionTitle, NEW_CHAT_TITLE } from '@tovrel/shared/chat/chatTitles.ts';
import type { UiMessage, UiSession, UiSessionSummary } from '@tovrel/shared/chat/chatView.ts';
import { normalizeCompactionBoundaryMarkers } from '@tovrel/shared/chat/compactionBoundaries.ts';
import { imageName } from '@tovrel/shared/chat/imageAttachments.ts';
import { present } from '../../util/present.ts';
import { ownCopy } from '../../util/text/ownCopy.ts';
import { finishCommand } from './agentEventMessages.ts';

const MAX_PREVIEW_CHARS = 200;

const UNFINISHED_COMMAND_NOTE = '\n[Session closed before command finished]';

/**
 * Cleans up a session that comes from a file: no approval is pending any more, no command runs, every compaction
 * marker stands at its anchor. Returns a new session in which untouched messages are the given ones.
 */
export function sanitizeUiSession(session: UiSession): UiSession {
  const messages = session.messages.filter((message) => message.type !== 'ask').map(closeUnfinishedCommand);
  const sanitized = { ...session, messages: normalizeCompactionBoundaryMarkers(messages) };
  restoreLegacyAutoTitleIfTruncated(sanitized);
  return sanitized;
}

/** Also of a command that went on when its run was over: it has ended with the process that held its tab. */
function closeUnfinishedCommand(message: UiMessage): UiMessage {
  const { type, metadata, timestamp } = message;
  if (type !== 'command') return message;
  const hasEnd = metadata?.exitCode !== undefined && metadata.unseen !== 'went-on';
  if (hasEnd || timestamp >= performance.timeOrigin)
    return message.streaming ? { ...message, streaming: false } : message;
  const end = { exitCode: -1, unseen: 'session-ended', outputDelta: UNFINISHED_COMMAND_NOTE } as const;
  const finished = finishCommand(metadata, { type: 'command_finished', ...end });
  return { ...message, metadata: present(finished), streaming: false };
}

/** Gives a session without a title of its own, or with one that earlier versions cut off, its full automatic title. */
export function restoreLegacyAutoTitleIfTruncated(session: UiSession): void {
  const readFirstInput = () => session.messages.find((message) => message.role === 'user')?.content;
  session.title = restoreLegacyAutoTitle(session.title, readFirstInput);
}

/** Reads the first input only where the title may need it. */
export function restoreLegacyAutoTitle(title: string, readFirstInput: () => string | undefined): string {
  const known = title.trim();
  const isMissing = known === '' || known === NEW_CHAT_TITLE;
  const beginning = known.endsWith('...') ? known.slice(0, -3) : '';
  if (!isMissing && beginning === '') return title;

  const firstInput = readFirstInput();
  if (!firstInput) return title;
  const autoTitle = buildAutoSessionTitle(firstInput);
  return isMissing || autoTitle.startsWith(beginning) ? autoTitle : title;
}

export function buildUiSessionSummary(session: UiSession): UiSessionSummary {
  return {
    id: session.id,
    title: session.title,
    updatedAt: session.updatedAt,
    messagesCount: session.messages.length,
    lastMessagePreview: ownCopy(getLastVisiblePreview(session.messages)),
  };
}

/** The beginning of the newest message that shows something. */
export function getLastVisiblePreview(messages: readonly UiMessage[]): string {
  for (let index = messages.length - 1; index >= 0; index--) {
    const text = previewText(messages[index]!);
    if (text) return text.length > MAX_PREVIEW_CHARS ? `${text.slice(0, MAX_PREVIEW_CHARS)}…` : text;
  }
  return '';
}

function previewText({ type, content, metadata }: UiMessage): string {
  if (type === 'tokens_count' || type === 'compaction_boundary') return '';
  return content || metadata?.output || imageNames(metadata?.inputImages).join(', ');
}

/** What each attached image is called. */
export function imageNames(images: NonNullable<UiMessage['metadata']>['inputImages'] = []): string[] {
  return images.map(imageName);
}
