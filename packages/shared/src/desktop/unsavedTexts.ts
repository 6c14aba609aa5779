/** An editor's document as the page packs it, which alone reads it. */
export type UnsavedText = object;

export interface UnsavedTextRequests {
  /** What the page held before it was loaded anew, and what no window shows any more. */
  'unsavedTexts:take'(): readonly UnsavedText[];
  /** All that the page answers for from now on. */
  'unsavedTexts:keep'(texts: readonly UnsavedText[]): void;
}

export const UNSAVED_TEXT_GROUPS = {
  unsavedTexts: { take: 'unsavedTexts:take', keep: 'unsavedTexts:keep' },
} as const;
