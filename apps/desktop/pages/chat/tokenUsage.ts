/*
 * Formats how much of a token limit is used and places the tooltip that goes with the pointer.
 */
import { clamp } from '@tovrel/shared/util/clamp.ts';

export interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

const WINDOW_MARGIN_PX = 24;
const POINTER_GAP_PX = 12;

/** Can pass 100. */
export function usedPercent(used: number, maximum: number): number {
  return Math.round((used / maximum) * 100);
}

export function describeTokenUsage(used: number, maximum: number): string {
  // 12345 of 200000 reads "12.3k / 200.0k" and 6%.
  const thousands = (tokens: number) => `${(tokens / 1000).toFixed(1)}k`;
  return `${thousands(used)} / ${thousands(maximum)}    ${usedPercent(used, maximum)}%`;
}

/** The tooltip's top left corner: centred above the pointer, or below it where the window ends. */
export function placeTokenTooltip(pointer: Point, box: Size, viewport: Size): Point {
  // With the pointer at y 100 and a box 80 high this is 8, less than the margin of 24, so the box
  // goes below.
  const above = pointer.y - POINTER_GAP_PX - box.height;
  const below = Math.min(pointer.y + POINTER_GAP_PX, viewport.height - WINDOW_MARGIN_PX - box.height);
  return {
    x: clamp(pointer.x - box.width / 2, WINDOW_MARGIN_PX, viewport.width - WINDOW_MARGIN_PX - box.width),
    y: above < WINDOW_MARGIN_PX ? below : above,
  };
}
