/*
 * Holds what differs between the modes of the list panel: icon, empty text, sort values and the
 * look of a single tab. The sources method gives ids with a number to sort by, and describe is
 * later called with one such id and looks the record up again. Both read the store when called and
 * keep nothing, so an observer that calls them follows later changes.
 */
import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import { type LucideIcon, MessageSquare, SquareTerminal } from 'lucide-react';
import type { ReactNode } from 'react';
import { StatusDot } from '../../shell/kit/StatusDot.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import {
  resolveTerminalTabIcon,
  resolveTerminalTabIndicator,
  TerminalTabDot,
} from '../frame/terminalTabLook.tsx';
import type { ListPanelRowSource } from './buildListPanelRows.ts';

export type ListMode = 'terminal' | 'chat';

interface ListModeDefinition {
  icon: LucideIcon;
  /**
   * A key and not the text itself, so that the words are looked up in the current language at each
   * render.
   */
  emptyKey: 'emptyTerminalTabs' | 'emptyChatTabs';
  sources(store: AppStore): ListPanelRowSource[];
  /** Null for a tab that is gone. */
  describe(
    store: AppStore,
    id: string,
  ): { icon: LucideIcon; title: string; subtitle: string; dot: ReactNode } | null;
}

/** The two things that the list panel can list. */
export const LIST_MODES: Record<ListMode, ListModeDefinition> = {
  terminal: {
    icon: SquareTerminal,
    emptyKey: 'emptyTerminalTabs',
    // The index stands in for a time, which works because numbers are compared only within one
    // mode. Of three terminals the last in the store has 2 and heads the list.
    sources: (store) => store.terminalTabs.map(({ id }, index) => ({ id, updatedAt: index })),
    describe(store, id) {
      const tab = store.getTerminalTab(id);
      if (!tab) return null;
      const { config, runtimeState } = tab;
      // A type missing from this table is shown under its raw name, and an empty type gives way to
      // the tab's id.
      const typeNames: Record<string, string> = { local: store.i18n.t.terminal.local, ssh: 'SSH' };
      return {
        icon: resolveTerminalTabIcon(config.type),
        title: tab.title || config.title || id,
        subtitle: typeNames[config.type] ?? (config.type || id),
        dot: <TerminalTabDot state={resolveTerminalTabIndicator({ config, runtimeState })} />,
      };
    },
  },
  chat: {
    icon: MessageSquare,
    emptyKey: 'emptyChatTabs',
    // A chat in which nothing was said yet stands above all others.
    sources: (store) =>
      store.chat.sessions.map(({ id, messagesCount, updatedAt }) => ({
        id,
        updatedAt: messagesCount > 0 ? updatedAt : Number.MAX_SAFE_INTEGER,
      })),
    describe(store, id) {
      const session = store.chat.getSessionById(id);
      if (!session) return null;
      const { title, messagesCount, isSessionBusy, waitsForUser } = session;
      const texts = store.i18n.t.layout;
      // The waiting state counts only while the session is busy; an idle one is ready, with a
      // hollow neutral dot, whatever waitsForUser says. The dot's label carries this text in
      // either case, but the subtitle shows it only until there is a first message, and the
      // message count after that.
      const running = waitsForUser ? texts.listPanelChatWaits : texts.listPanelChatRunning;
      const state = isSessionBusy ? running : texts.listPanelChatReady;
      const tone = waitsForUser ? 'warning' : 'accent';
      return {
        icon: MessageSquare,
        title: normalizeSessionTitleText(title),
        subtitle: messagesCount > 0 ? texts.listPanelChatMessages(messagesCount) : state,
        dot: <StatusDot tone={isSessionBusy ? tone : 'neutral'} hollow={!isSessionBusy} label={state} />,
      };
    },
  },
};
