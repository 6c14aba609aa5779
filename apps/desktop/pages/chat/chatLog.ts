import { logger } from '@tovrel/shared/util/logger.ts';

export const log = logger('ChatPanel');

/** Whether the work succeeded; a failure is logged after `failureText`. */
export async function succeeds(failureText: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    log.error(failureText, error);
    return false;
  }
}
