/**
 * Turns the pixel size of the monitor panel into a layout mode, and the mode into budgets of rows,
 * bars and tags. Width and height go through the mode resolver into the config, whose row counts
 * then serve as the budget when a list is cut. The functions keep no state and leave their
 * arguments unchanged, so they can be called on each render.
 */
export type MonitorPresentationMode = 'standard' | 'dense' | 'compact-horizontal' | 'compact-vertical';

/** How much of each list a mode has room for. */
export interface MonitorPresentationConfig {
  mode: MonitorPresentationMode;
  historyBarCount: number;
  cpuProcessRows: number;
  memoryProcessRows: number;
  coreRows: number;
  interfaceRows: number;
  socketRows: number;
  diskRows: number;
  gpuRows: number;
  memoryTagCount: number;
}

export const HISTORY_BAR_COUNT = 24;

/**
 * Shared by both compact modes, so a change here moves the two together; the bar and tag counts
 * are set for each separately.
 */
const COMPACT_ROWS = {
  cpuProcessRows: 3,
  memoryProcessRows: 3,
  coreRows: 8,
  interfaceRows: 4,
  socketRows: 2,
  diskRows: 3,
  gpuRows: 1,
};

const DEFAULT_CONFIG: Record<MonitorPresentationMode, Omit<MonitorPresentationConfig, 'mode'>> = {
  standard: {
    historyBarCount: HISTORY_BAR_COUNT,
    cpuProcessRows: 6,
    memoryProcessRows: 6,
    coreRows: 24,
    interfaceRows: 10,
    socketRows: 16,
    diskRows: 8,
    gpuRows: 4,
    memoryTagCount: 6,
  },
  dense: {
    historyBarCount: 18,
    cpuProcessRows: 4,
    memoryProcessRows: 4,
    coreRows: 12,
    interfaceRows: 6,
    socketRows: 8,
    diskRows: 5,
    gpuRows: 2,
    memoryTagCount: 4,
  },
  'compact-horizontal': { ...COMPACT_ROWS, historyBarCount: 14, memoryTagCount: 4 },
  'compact-vertical': { ...COMPACT_ROWS, historyBarCount: 12, memoryTagCount: 3 },
};

/** The detail's share of the panel's height, and its limits in pixels. */
const DETAIL_HEIGHT: Record<MonitorPresentationMode, [share: number, least: number, most: number]> = {
  standard: [0.38, 120, 340],
  dense: [0.34, 120, 280],
  'compact-horizontal': [0.3, 88, 220],
  'compact-vertical': [0.3, 120, 220],
};

/** A body that has not been measured yet counts as a large one. */
export function resolveMonitorPresentationMode(width: number, height: number): MonitorPresentationMode {
  // Zero, negative, NaN and infinite lengths end here, so the divisions below work on positive
  // finite numbers.
  if (![width, height].every((length) => Number.isFinite(length) && length > 0)) return 'standard';
  // Must come before the horizontal check: a panel of 140 × 70 has a ratio of 2 and would pass
  // that one too, but is too narrow for it.
  if (width <= 140 || (width <= 230 && height / width >= 1.35)) return 'compact-vertical';
  if ((height <= 215 && width / Math.max(height, 1) >= 1.85) || (height <= 150 && width >= 320))
    return 'compact-horizontal';
  // One short side is enough for dense: 2000 × 860 is dense despite its width.
  return width <= 1180 || height <= 860 ? 'dense' : 'standard';
}

export function getMonitorPresentationConfig(width: number, height: number): MonitorPresentationConfig {
  const mode = resolveMonitorPresentationMode(width, height);
  return { mode, ...DEFAULT_CONFIG[mode] };
}

export function detailBodyMaxHeight(mode: MonitorPresentationMode, height: number): number {
  const [share, least, most] = DETAIL_HEIGHT[mode];
  // In standard mode a height of 1000 gives 380, cut to 340; in compact-horizontal a height of 200
  // gives 60, raised to 88. The lower limit is applied last.
  return Math.max(least, Math.min(most, Math.floor(height * share)));
}

/** The cut of one list. */
export interface MonitorSectionVisibility<Row = unknown> {
  rows: Row[];
  /**
   * Together with hiddenCount this makes up totalCount.
   */
  visibleCount: number;
  totalCount: number;
  hiddenCount: number;
  hasOverflow: boolean;
}

export function resolveMonitorVisibleRows<Row>(
  all: readonly Row[],
  budget: number,
): MonitorSectionVisibility<Row> {
  // A budget of 0 or less still shows one row, 2.9 shows two, and one that is not finite shows
  // all. With 10 rows and a budget of 4, 6 are hidden. The slice is a copy, so the caller's list
  // stays as it was.
  const rows = all.slice(0, Number.isFinite(budget) ? Math.max(1, Math.floor(budget)) : undefined);
  const hiddenCount = all.length - rows.length;
  return {
    rows,
    visibleCount: rows.length,
    totalCount: all.length,
    hiddenCount,
    hasOverflow: hiddenCount > 0,
  };
}
