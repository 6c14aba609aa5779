import { logger } from '@tovrel/shared/util/logger.ts';

export const log = logger('AppStore');

/** Does work on which the window does not depend: a failure is logged after `failureText` and answered with null. */
export async function orLogged<Result>(
  failureText: string,
  work: () => Promise<Result>,
): Promise<Result | null> {
  try {
    return await work();
  } catch (error) {
    log.error(failureText, error);
    return null;
  }
}

/** Logs a failure after `failureText` and passes it on. */
export async function loggingFailure<Result>(
  failureText: string,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    log.error(failureText, error);
    throw error;
  }
}
