import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import { autorun } from 'mobx';
import { panelKindLabel } from '../layout/frame/panelKindLabel.ts';
import type { AppStore } from '../stores/AppStore.ts';

/**
 * Names a detached window after what has the focus in it, so that the system's lists tell the windows apart, and every one
 * first after a question in it: who is in another program would learn of it only when it has become a rejection.
 */
export function nameWindow(store: AppStore): void {
  const { chat, i18n } = store;
  const application = document.title;
  autorun(() => {
    const isAsked = [...chat.sessions, ...chat.untended].some(({ waitsForUser }) => waitsForUser);
    const focus = store.isDetachedWindow ? describeFocus(store) : [];
    document.title = [isAsked && i18n.t.layout.questionWaits, ...focus, application]
      .filter(Boolean)
      .join(' – ');
  });
}

function describeFocus(store: AppStore): (string | undefined)[] {
  const { layout, chat, fileEditor, getTerminalTab, i18n } = store;
  const { focusedPanelId: panelId = '' } = layout;
  const kind = layout.getPanelKindById(panelId);
  const tabId = layout.getPanelActiveTabId(panelId);
  if (!kind) return [];
  if (kind === 'chat') return [normalizeSessionTitleText(chat.getSessionById(tabId)?.title ?? '')];
  if (kind === 'fileEditor') {
    const { terminalId, filePath } = fileEditor;
    return [filePath?.split(/[/\\]/).at(-1), getTerminalTab(terminalId)?.title];
  }
  const machine = getTerminalTab(tabId)?.title;
  return kind === 'terminal' ? [machine] : [panelKindLabel(i18n.t, kind), machine];
}
