import { existsSync, renameSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { StoredChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import type { UiSession } from '@tovrel/shared/chat/chatView.ts';
import { datedBackupPath } from '../../util/disk/datedBackupPath.ts';
import { explainFailure } from './explainFailure.ts';

/** The conversations of the legacy file, in its order; none when there is no file or it is empty. */
export async function readLegacyChatSessions(path: string): Promise<StoredChatSession[]> {
  const sessions = await readLegacySessions(path);
  if (!Array.isArray(sessions)) return [];
  const fields = ['id', 'title', 'messages', 'lastCheckpointOffset', 'createdAt', 'updatedAt'];
  requireFields(basename(path), sessions, fields, ['id', 'type', 'data']);
  return sessions as StoredChatSession[];
}

/** The chat-view sessions of the legacy file, in its order; none when there is no file or it is empty. */
export async function readLegacyUiSessions(path: string): Promise<UiSession[]> {
  const sessions = Object.values((await readLegacySessions(path)) ?? {});
  const fields = ['id', 'title', 'messages', 'updatedAt'];
  requireFields(basename(path), sessions, fields, ['id', 'role', 'type', 'content', 'timestamp']);
  return sessions as UiSession[];
}

async function readLegacySessions(path: string): Promise<object | undefined> {
  if (!existsSync(path)) return undefined;
  const text = (await readFile(path, 'utf8')).trim();
  if (text === '') return undefined;
  const content: unknown = explainFailure(basename(path), () => JSON.parse(text));
  const sessions = (content as { sessions?: unknown } | null)?.sessions;
  return typeof sessions === 'object' && sessions !== null ? sessions : undefined;
}

/** Names the first record that lacks what its row needs: one bad record stops the start, so it must be findable. */
function requireFields(
  fileName: string,
  sessions: readonly unknown[],
  sessionFields: string[],
  messageFields: string[],
): void {
  sessions.forEach((session, index) => {
    const name = `session ${index + 1} (${(session as { id?: unknown } | null)?.id})`;
    requireRecord(`${fileName}: ${name}`, session, sessionFields);
    if (!Array.isArray(session.messages)) throw new Error(`${fileName}: ${name}: its messages are no list.`);
    session.messages.forEach((message: unknown, position: number) => {
      requireRecord(`${fileName}: ${name}: message ${position + 1}`, message, messageFields);
    });
  });
}

function requireRecord(
  name: string,
  record: unknown,
  fields: string[],
): asserts record is Record<string, unknown> {
  const values = (typeof record === 'object' && record !== null ? record : {}) as Record<string, unknown>;
  const missing = fields.find((field) => values[field] === undefined || values[field] === null);
  if (missing) throw new Error(`${name}: the field "${missing}" is missing.`);
}

/** Renames a file whose content is in the database by now. */
export function backUpLegacyFile(path: string): void {
  renameSync(path, datedBackupPath(path));
}
