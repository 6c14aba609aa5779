import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { toastStore } from '../shell/state/toastStore.ts';

export const log = logger('ChatPanel');

/** Whether the work succeeded; a failure is logged and shown after `failureText`. */
export async function succeeds(failureText: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    log.error(failureText, error);
    toastStore.push({ kind: 'danger', message: `${failureText} ${messageOf(error)}` });
    return false;
  }
}
