import { clamp } from '@tovrel/shared/util/clamp.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { Display, Placement, Rect } from '../shell/DesktopShell.ts';

const log = logger('Main');

export type WindowRole = 'main' | 'detached';

export const MINIMUM_SIZES = {
  main: { minWidth: 800, minHeight: 500 },
  detached: { minWidth: 520, minHeight: 340 },
} as const;

const DETACHED_WINDOW_DEFAULT_WIDTH_SCALE = 0.5;
const DETACHED_WINDOW_DEFAULT_HEIGHT_SCALE = 0.75;

/** So much of a window must lie on a display for the user to get hold of it. */
const GRIP_PX = { x: 80, y: 40 };

/** Taken for the work area when the displays cannot be had. */
const MODEST_SCREEN = { width: 1280, height: 800 };

/** Where a window opens: as it was saved as far as today's displays allow, else at its default size. */
export function placeWindow(
  role: WindowRole,
  displays: readonly Display[],
  saved?: Partial<Rect>,
): Placement {
  const area = (displays.find(({ primary }) => primary) ?? displays[0])?.workArea ?? MODEST_SCREEN;
  const { minWidth, minHeight } = MINIMUM_SIZES[role];
  if (role === 'detached') {
    return {
      width: Math.max(
        minWidth,
        Math.round(clamp(area.width - 280, 760, 1800) * DETACHED_WINDOW_DEFAULT_WIDTH_SCALE),
      ),
      height: Math.max(
        minHeight,
        Math.round(clamp(area.height - 220, 420, 1200) * DETACHED_WINDOW_DEFAULT_HEIGHT_SCALE),
      ),
    };
  }
  const [x, y, savedWidth, savedHeight] = [saved?.x, saved?.y, saved?.width, saved?.height].map((value) =>
    Number.isFinite(value) ? Math.round(value!) : undefined,
  );
  if (savedWidth === undefined || savedHeight === undefined) {
    return {
      width: clamp(area.width - 200, minWidth, 2000),
      height: clamp(area.height - 200, minHeight, 1200),
    };
  }
  const size = {
    width: clamp(savedWidth, minWidth, area.width),
    height: clamp(savedHeight, minHeight, area.height),
  };
  if (
    x !== undefined &&
    y !== undefined &&
    displays.some(({ workArea }) => isInReach({ x, y, ...size }, workArea))
  ) {
    return { x, y, ...size };
  }
  log.warn(
    `Saved window bounds (${x ?? '?'},${y ?? '?'} ${size.width}x${size.height}) are off-screen on the current displays — using default position.`,
  );
  return size;
}

function isInReach({ x, y, width, height }: Rect, area: Rect): boolean {
  return (
    x < area.x + area.width - GRIP_PX.x &&
    x + width > area.x + GRIP_PX.x &&
    y < area.y + area.height - GRIP_PX.y &&
    y + height > area.y + GRIP_PX.y
  );
}
