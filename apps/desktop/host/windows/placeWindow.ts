import { clamp } from '@tovrel/shared/util/clamp.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { Display, Placement, Rect } from '../shell/DesktopShell.ts';

const log = logger('Main');

export const MINIMUM_SIZES = {
  main: { minWidth: 800, minHeight: 500 },
  detached: { minWidth: 520, minHeight: 340 },
} as const;

const DETACHED_WINDOW_DEFAULT_WIDTH_SCALE = 0.5;
const DETACHED_WINDOW_DEFAULT_HEIGHT_SCALE = 0.75;
/** As much as a title bar is high, so that each window's name is seen. */
const ASIDE_PX = 36;
/** After so many the next one begins in the middle again. */
const WINDOWS_IN_A_ROW = 8;

/** So much of a window must lie on a display for the user to get hold of it. */
const GRIP_PX = { x: 80, y: 40 };

/** Taken for the work area when the displays cannot be had. */
const MODEST_SCREEN = { width: 1280, height: 800 };

/** Where the main window opens: as it was saved as far as today's displays allow, else at its default size. */
export function placeMainWindow(displays: readonly Display[], saved?: Partial<Rect>): Placement {
  const area = primaryAreaOf(displays) ?? MODEST_SCREEN;
  const { minWidth, minHeight } = MINIMUM_SIZES.main;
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

/** Each detached window opens over the middle of the main one, whose bounds these are, a little aside of the one before. */
export function placeDetachedWindow(
  displays: readonly Display[],
  openedBefore: number,
  { x = 0, y = 0, width = 0, height = 0 }: Partial<Rect> = {},
): Placement {
  const areas = displays.map(({ workArea }) => workArea);
  const area = areas.find((each) => isInReach({ x, y, width, height }, each)) ?? primaryAreaOf(displays);
  const { minWidth, minHeight } = MINIMUM_SIZES.detached;
  const room = area ?? MODEST_SCREEN;
  const wanted = {
    width: clamp(room.width - 280, 760, 1800) * DETACHED_WINDOW_DEFAULT_WIDTH_SCALE,
    height: clamp(room.height - 220, 420, 1200) * DETACHED_WINDOW_DEFAULT_HEIGHT_SCALE,
  };
  const size = {
    width: Math.max(minWidth, Math.round(wanted.width)),
    height: Math.max(minHeight, Math.round(wanted.height)),
  };
  if (!area) return size;
  const aside = ASIDE_PX * (openedBefore % WINDOWS_IN_A_ROW);
  return {
    x: clamp(x + Math.round((width - size.width) / 2) + aside, area.x, area.x + area.width - size.width),
    y: clamp(y + Math.round((height - size.height) / 2) + aside, area.y, area.y + area.height - size.height),
    ...size,
  };
}

function primaryAreaOf(displays: readonly Display[]): Rect | undefined {
  return (displays.find(({ primary }) => primary) ?? displays[0])?.workArea;
}

function isInReach({ x, y, width, height }: Rect, area: Rect): boolean {
  return (
    x < area.x + area.width - GRIP_PX.x &&
    x + width > area.x + GRIP_PX.x &&
    y < area.y + area.height - GRIP_PX.y &&
    y + height > area.y + GRIP_PX.y
  );
}
