/** Lines above the screen. As many wide ones take an emulator some hundred megabytes. */
export const MAX_SCROLLBACK = 50_000;

/** A line of a wide terminal, with its colours. */
const LINE_LENGTH = 200;
/** About a tenth of a second of work for an emulator. */
const MIN_LENGTH = 1_500_000;

/** How many characters may wait for a window that lags behind, so that nobody finds a hole in its scrollback. */
export const waitingOutputLimit = (scrollback: number) => Math.max(MIN_LENGTH, scrollback * LINE_LENGTH);
