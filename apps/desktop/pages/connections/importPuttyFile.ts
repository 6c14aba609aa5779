/*
 * Decodes the bytes of a chosen file, hands the result to the store and turns the outcome into one
 * toast: how many were added, nothing new, or why it failed.
 */
import { decodeRegistryExport } from '@tovrel/shared/terminals/puttyExport.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { toastStore } from '../shell/state/toastStore.ts';
import type { AppStore } from '../stores/AppStore.ts';

export const PUTTY_FILE_TYPES = '.reg,.txt';

/** Adds the sessions of a registry export and says in a toast how it went; never rejects. */
export async function importPuttyFile(store: AppStore, file: File, nothingNew: string): Promise<void> {
  const texts = store.i18n.t.connections.putty;
  try {
    const added = await store.importPuttySessions(decodeRegistryExport(await file.bytes()));
    if (added > 0) toastStore.push({ kind: 'success', title: texts.title, message: texts.imported(added) });
    else toastStore.push({ kind: 'default', title: texts.title, message: nothingNew });
  } catch (error) {
    // Reading, decoding and storing all end here when they fail; an error without a message gets a
    // general text.
    toastStore.push({ kind: 'danger', title: texts.failed, message: messageOf(error) || texts.unreadable });
  }
}
