import { logger } from '@tovrel/shared/util/logger.ts';
import { toastStore } from '../shell/state/toastStore.ts';
import type { AppStore } from '../stores/AppStore.ts';
import type { ConnectionManagerSectionDefinition, SavedEntry } from './SectionDefinition.ts';

const log = logger('Connections');

/** Presses of one entry that follow each other faster are a double click, or a key that is held, and run it once. */
const PRESS_GAP_MS = 1000;
let latestPress = { id: '', at: 0 };

/** Has the agent run the saved entry in a chat of its own, and offers the way there. */
export function playEntry(
  store: AppStore,
  { play }: Pick<ConnectionManagerSectionDefinition, 'play'>,
  entry: SavedEntry,
  pressedAt: number,
): void {
  const isSamePress = entry.id === latestPress.id && pressedAt - latestPress.at < PRESS_GAP_MS;
  latestPress = { id: entry.id, at: pressedAt };
  if (isSamePress) return;
  const { agentAsked, agentNeedsModel, openChat } = store.i18n.t.connections;
  const title = entry.name;
  if (!store.settings?.models.activeProfileId) {
    toastStore.push({ title, message: agentNeedsModel });
    return;
  }
  const chatId = crypto.randomUUID();
  // The history would call it after the request, which names a tool.
  log.inBackground('Naming the chat', korvash.agent.renameSession(chatId, title));
  play?.run(entry, chatId);
  toastStore.push({
    title,
    message: agentAsked,
    // It stays, because the agent needs a moment until it asks.
    duration: 0,
    actionLabel: openChat,
    onAction() {
      store.closeOverlay();
      log.inBackground('Opening the chat', store.openChatSessionFromHistory(chatId));
    },
  });
}
