import { messageOf } from '../util/messageOf.ts';

const REASON = 'has changed since it was read, and was not written. Read it again.';

/** Why a write is refused that would take away what somebody else has written meanwhile. */
export function fileChangedMessage(path: string): string {
  return `${path} ${REASON}`;
}

export function isFileChangedError(failure: unknown): boolean {
  return messageOf(failure).includes(REASON);
}
