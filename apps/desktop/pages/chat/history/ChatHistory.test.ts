/*
 * Runs the history's state against an in-memory host, without rendering anything. The helper loads
 * the given titles under their positions as ids, so 'a' and 'b' become '0' and '1'. The host's
 * rename always rejects, while its delete really drops entries, so one test can follow both
 * outcomes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatHistoryEntry } from '@tovrel/shared/chat/chatSessions.ts';
import { toastStore } from '../../shell/state/toastStore.ts';
import { ChatHistory } from './ChatHistory.ts';

async function openHistory(titles: string[]) {
  const blank = {
    lastCheckpointOffset: 0,
    createdAt: 0,
    updatedAt: 0,
    messagesCount: 0,
    lastMessagePreview: '',
    waitsForUser: false,
  };
  const host = {
    stored: titles.map((title, index): ChatHistoryEntry => ({ ...blank, id: `${index}`, title })),
    getAllChatHistory: async () => host.stored,
    renameChatSession: () => Promise.reject(new Error('The disk is full.')),
    // Puts a new array in place of the old one, so a list taken before the deletion still holds
    // the deleted entry.
    async deleteChatSessions(ids: readonly string[]) {
      host.stored = host.stored.filter(({ id }) => !ids.includes(id));
    },
  };
  const history = new ChatHistory(host);
  await history.loadHistory();
  return { host, history, titles: () => history.entries.map(({ title }) => title).join() };
}

test('a range is selected among the visible entries, and a new search term clears it', async () => {
  const { history } = await openHistory(['DB backup', 'prod', '[MENTION_TAB:#db##1#]', ' ']);
  const keys = { shiftKey: false, ctrlKey: false, metaKey: false };
  history.setSearchText('db');
  history.select('2', keys);
  history.select('0', { ...keys, shiftKey: true });
  // The trimmed term is still "db", so the selection stays. '2' comes first because a union keeps
  // the order of the set it extends.
  history.setSearchText('db ');
  assert.deepEqual([[...history.selectedIds], history.areAllVisibleSelected], [['2', '0'], true]);
  history.setSearchText('untitled');
  assert.deepEqual([history.selectedIds.size, history.visibleEntries.length], [0, 1]);
});

test('a failed rename is told and undone, and an older list does not bring a deleted entry back', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { host, history, titles } = await openHistory(['a', 'b']);
  await history.handleConfirmRename('0', 'new');
  assert.equal(titles(), 'a,b');
  const toast = toastStore.items[0]!;
  assert.equal(toast.message, 'Failed to rename session: The disk is full.');
  toastStore.dismiss(toast.id);

  const [before, late] = [host.stored, Promise.withResolvers<ChatHistoryEntry[]>()];
  // Holds back only the first answer; the load that follows the deletion gets the real list. The
  // held load has version 4, the deletion and its reload raise that to 6, and so the late answer
  // is dropped.
  t.mock.method(host, 'getAllChatHistory', () => late.promise, { times: 1 });
  const loading = history.loadHistory();
  history.setDeletion({ kind: 'single', ids: ['0'] });
  await history.confirmDeletion();
  late.resolve(before);
  await loading;
  assert.equal(titles(), 'b');
});
