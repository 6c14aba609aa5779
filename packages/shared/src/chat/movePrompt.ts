import type { QueuedPrompt } from '../desktop/chats.ts';

/** The list with one prompt at another place; the list itself where there is no such prompt or place. */
export function movePrompt(
  prompts: readonly QueuedPrompt[],
  promptId: string,
  toIndex: number,
): readonly QueuedPrompt[] {
  const fromIndex = prompts.findIndex(({ id }) => id === promptId);
  const moved = prompts[fromIndex];
  return moved && prompts[toIndex] ? prompts.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, moved) : prompts;
}
