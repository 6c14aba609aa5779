import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { toastStore } from '../shell/state/toastStore.ts';

/** For opening, reloading and the like, which only reject. A failed save is shown by the store itself. */
export async function showFailureOf(work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    toastStore.push({ kind: 'danger', message: messageOf(error) });
  }
}
