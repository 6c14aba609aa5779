/*
 * Draws the head of a chat panel: its tabs, a dot for untended sessions, and the buttons for a new
 * session, the history and the menu. The tab ids come from the layout and the sessions from the
 * chat store, and the two are joined here on each render. Export and copying act on the active
 * tab, while opening the history only sets local state that mounts its panel. As an observer, the
 * header follows the session fields it reads, such as title and busy state.
 */
import type { HistoryExportMode } from '@tovrel/shared/chat/chatSessions.ts';
import { NEW_CHAT_TITLE } from '@tovrel/shared/chat/chatTitles.ts';
import { formatChatPanelSessionTitle, normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import { Copy, EllipsisVertical, FileBraces, FileText, History, Plus } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { PanelHeader } from '../../layout/frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../../layout/frame/PanelRendererProps.ts';
import type { PanelTab } from '../../layout/frame/PanelTab.tsx';
import { PanelTabBar } from '../../layout/frame/PanelTabBar.tsx';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { MenuItem } from '../../shell/kit/Menu.tsx';
import { MenuButton } from '../../shell/kit/MenuButton.tsx';
import { StatusDot } from '../../shell/kit/StatusDot.tsx';
import type { UiChatSession } from '../../stores/chat/UiChatSession.ts';
import type { ChatActions } from '../ChatActions.ts';
import { succeeds } from '../chatLog.ts';
import { ChatHistoryPanel } from '../history/ChatHistoryPanel.tsx';

interface ChatHeaderProps extends PanelRendererProps {
  actions: ChatActions;
}

/** The panel's sessions as tabs, and the ways to a new one, to the stored ones and to an export. */
export const ChatHeader = observer(function ChatHeader({ actions, ...panel }: ChatHeaderProps) {
  const { store, tabIds, activeTabId } = panel;
  const texts = store.i18n.t.chat;
  const [showsHistory, setShowsHistory] = useState(false);
  // Indexed by id so that the tabs can follow the order of tabIds rather than that of the store.
  const sessions = new Map(store.chat.sessions.map((session) => [session.id, session]));
  // An id without a session in the store maps to an empty array, which flatMap drops. With tabIds
  // a, b, c and no session b, the tabs are a and c.
  const tabs = tabIds.flatMap((id) => sessions.get(id) ?? []).map((session) => toChatTab(session, texts));

  // The assertion on activeTabId holds because the menu items that lead here and to the copying
  // below are disabled while there is no active tab.
  const handleHistoryExport = (mode: HistoryExportMode) =>
    succeeds('Failed to export history:', () => korvash.agent.exportHistory(activeTabId!, mode));
  const handleCopySessionId = () =>
    succeeds('Failed to copy session ID:', () => navigator.clipboard.writeText(activeTabId!));
  // These come from the whole chat store, not just from this panel's tabs. One session that waits
  // for the user is enough to turn the shared dot to 'warning': of three with one waiting, the dot
  // warns and its label names all three.
  const { untended } = store.chat;
  const buttons = (
    <>
      {untended.length > 0 && (
        <StatusDot
          tone={untended.some(({ waitsForUser }) => waitsForUser) ? 'warning' : 'accent'}
          label={texts.untended(untended.map(({ title }) => normalizeSessionTitleText(title)).join(', '))}
        />
      )}
      <IconButton icon={Plus} label={texts.newSession} onClick={() => actions.openNewSession()} />
      <IconButton icon={History} label={texts.history.title} onClick={() => setShowsHistory(true)} />
      <MenuButton icon={EllipsisVertical} label={texts.history.exportMenuTitle}>
        <MenuItem icon={FileText} disabled={!activeTabId} onSelect={() => handleHistoryExport('simple')}>
          {texts.history.exportSimple}
        </MenuItem>
        <MenuItem icon={FileBraces} disabled={!activeTabId} onSelect={() => handleHistoryExport('detailed')}>
          {texts.history.exportDetailed}
        </MenuItem>
        <MenuItem icon={Copy} disabled={!activeTabId} onSelect={handleCopySessionId}>
          {texts.history.copySessionId}
        </MenuItem>
      </MenuButton>
    </>
  );

  return (
    <>
      <PanelHeader {...panel} kind="chat" hint={texts.dragHint} actions={buttons}>
        <PanelTabBar {...panel} kind="chat" tabs={tabs} />
      </PanelHeader>
      {showsHistory && (
        <ChatHistoryPanel store={store} panelId={panel.panelId} onClose={() => setShowsHistory(false)} />
      )}
    </>
  );
});

/**
 * Takes the fields out of the session while ChatHeader renders, so MobX tracks them there and a
 * change of title or state renews the tabs.
 */
function toChatTab(
  { id, title, isSessionBusy, waitsForUser }: UiChatSession,
  texts: TranslationTable['chat'],
): PanelTab {
  // The title of an unnamed chat is a fixed constant, replaced here by the text in the user's
  // language before both the label and the tooltip are formed.
  const shownTitle = title === NEW_CHAT_TITLE ? texts.newChat : title;
  const dot = waitsForUser ? (
    <StatusDot tone="warning" label={texts.runningWaits} />
  ) : (
    <StatusDot tone="accent" label={texts.running} />
  );
  // The dot needs isSessionBusy: a session that is not busy shows none, even if waitsForUser is
  // set. Waiting only chooses the tone.
  return {
    value: id,
    label: formatChatPanelSessionTitle(shownTitle),
    title: normalizeSessionTitleText(shownTitle),
    trailing: isSessionBusy && dot,
  };
}
