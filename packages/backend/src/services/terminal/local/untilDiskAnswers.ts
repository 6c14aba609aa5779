import { TimeLimitError, withTimeLimit } from '../../../util/async/withTimeLimit.ts';

/** Where a question still waits, as for a network drive that has gone. Each holds one of the threads for files. */
const silentPaths = new Set<string>();

/** Whether a path has let a question run into its time limit and not answered it since. */
export function isSilent(path: string): boolean {
  return silentPaths.has(path);
}

/** The disk's answer about a path, but not for ever. Where an earlier question still waits, it fails at once. */
export async function untilDiskAnswers<T>(path: string, limitMs: number, ask: () => Promise<T>): Promise<T> {
  const failure = `${path} does not answer. It may lie on a network drive that has gone.`;
  if (isSilent(path)) throw new TimeLimitError(failure);
  const answer = ask();
  try {
    return await withTimeLimit(answer, limitMs, failure);
  } catch (error) {
    if (error instanceof TimeLimitError) {
      silentPaths.add(path);
      const forget = () => silentPaths.delete(path);
      answer.then(forget, forget);
    }
    throw error;
  }
}
