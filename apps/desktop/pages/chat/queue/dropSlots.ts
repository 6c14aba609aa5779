const DROP_MARGIN_PX = 80;

interface Band {
  top: number;
  bottom: number;
}

/** The slot under the pointer, from 0 before the first card to their number after the last; null far from the stack. */
export function computeDropIndexByClientY(y: number, stack: Band, cards: readonly Band[]): number | null {
  if (y < stack.top - DROP_MARGIN_PX || y > stack.bottom + DROP_MARGIN_PX) return null;
  if (y <= stack.top) return 0;
  const index = y >= stack.bottom ? -1 : cards.findIndex(({ top, bottom }) => (top + bottom) / 2 > y);
  return index === -1 ? cards.length : index;
}

/** The index that a card has after it was dropped into a slot. */
export function indexAfterDrop(fromIndex: number, slot: number): number {
  return fromIndex < slot ? slot - 1 : slot;
}
