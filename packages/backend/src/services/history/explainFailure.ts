import { messageOf } from '@tovrel/shared/util/messageOf.ts';

/** Runs `work`; an error that leaves it names the record at which it arose, before what went wrong. */
export function explainFailure<Result>(record: string, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw new Error(`${record}: ${messageOf(error)}`, { cause: error });
  }
}
