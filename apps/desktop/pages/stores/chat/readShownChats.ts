import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { compareShallow, reaction } from 'mobx';
import { toastStore } from '../../shell/state/toastStore.ts';
import type { StoreAreas } from '../StoreAreas.ts';
import type { UiChatSession } from './UiChatSession.ts';

export function listShownChats({ chat, layout }: StoreAreas): UiChatSession[] {
  return layout.getShownTabIds('chat').flatMap((id) => chat.getSessionById(id) ?? []);
}

/** Reads the transcript of each chat that a panel shows, and of no other: all together they can be larger than the memory. */
export function readShownChats(areas: StoreAreas): void {
  const { chat, i18n } = areas;
  const read = (session: UiChatSession) =>
    chat.readTranscript(session).catch((error: unknown) => {
      const title = i18n.t.chat.loadingFailed;
      toastStore.push({ kind: 'danger', title, message: messageOf(error), duration: 0 });
    });
  reaction(
    () => listShownChats(areas),
    (sessions) => sessions.forEach(read),
    { equals: compareShallow, fireImmediately: true },
  );
}
