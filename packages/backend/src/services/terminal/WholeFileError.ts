import { messageOf } from '@tovrel/shared/util/messageOf.ts';

/** Nobody knows whether a write was done, but it has left nothing half-written. */
export class WholeFileError extends Error {
  constructor(path: string, cause: unknown) {
    super(`${messageOf(cause)}. ${path} holds either all of its old or all of its new content.`, { cause });
  }
}
