export type TooltipPosition = 'top' | 'bottom' | 'left' | 'right';

interface Size {
  width: number;
  height: number;
}

/** From the trigger and from the edges of the window, in pixels. */
const SPACING = 8;

/** Puts a tooltip on the side asked for, flips it where it would leave the window, and else pushes it inside. */
export function resolveTooltipPlacement(
  position: TooltipPosition,
  trigger: Size & { top: number; left: number },
  box: Size,
  viewport: Size,
): { top: number; left: number } {
  const above = trigger.top - box.height - SPACING;
  const below = trigger.top + trigger.height + SPACING;
  const middle = trigger.top + (trigger.height - box.height) / 2;
  const centre = trigger.left + (trigger.width - box.width) / 2;
  let { top, left } = {
    top: { top: above, left: centre },
    bottom: { top: below, left: centre },
    left: { top: middle, left: trigger.left - box.width - SPACING },
    right: { top: middle, left: trigger.left + trigger.width + SPACING },
  }[position];

  left = Math.min(Math.max(left, SPACING), viewport.width - box.width - SPACING);
  if (top < SPACING) top = position === 'top' ? below : SPACING;
  const lowest = viewport.height - box.height - SPACING;
  if (top > lowest) top = position === 'bottom' ? above : lowest;
  // A help text is read from its beginning, also where it is taller than the room.
  return { top: Math.max(top, SPACING), left };
}
