import { autorun, untracked } from 'mobx';
import { toastStore } from '../../shell/state/toastStore.ts';
import type { StoreAreas } from '../StoreAreas.ts';
import { log } from '../storeLog.ts';

/** A question in a chat that no panel has would wait where nobody looks: it has a notice for as long as it stands. */
export function announceQuestions({ chat, layout, i18n, arrivals, visibility }: StoreAreas): void {
  const notices = new Map<string, string>();
  const open = (id: string) => () =>
    log.inBackground('Opening a chat that waits', arrivals.openChatSessionFromHistory(id));
  autorun(() => {
    const shownIds = layout.getPanelIdsByKind('chat').flatMap((panelId) => layout.getPanelTabIds(panelId));
    const homelessIds = visibility.getOwnedTabIds('chat').filter((id) => !shownIds.includes(id));
    const unseen = [...homelessIds.flatMap((id) => chat.getSessionById(id) ?? []), ...chat.untended];
    const asking = new Map(
      unseen.filter(({ waitsForUser }) => waitsForUser).map(({ id, title }) => [id, title]),
    );
    const { layout: texts, connections } = i18n.t;
    untracked(() => {
      for (const [id, notice] of notices) {
        if (asking.has(id)) continue;
        toastStore.dismiss(notice);
        notices.delete(id);
      }
      for (const [id, title] of asking) {
        if (notices.has(id)) continue;
        const action = { actionLabel: connections.open, onAction: open(id) };
        notices.set(
          id,
          toastStore.push({ title, message: texts.listPanelChatWaits, duration: 0, ...action }),
        );
      }
    });
  });
}
