import type { AppStore } from '../stores/AppStore.ts';
import type { UiChatSession } from '../stores/chat/UiChatSession.ts';
import type { ChatActions } from './ChatActions.ts';

/** What a chat panel hands to the views in it. */
export interface ChatViewProps {
  store: AppStore;
  /** The panel's active session; null in a panel without tabs. */
  session: UiChatSession | null;
  actions: ChatActions;
}

export interface SessionViewProps extends ChatViewProps {
  session: UiChatSession;
}
