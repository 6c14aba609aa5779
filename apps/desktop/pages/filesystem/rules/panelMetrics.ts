import { clamp } from '@tovrel/shared/util/clamp.ts';

export const FILESYSTEM_STACKED_TOOLBAR_WIDTH = 400;

/** A width of 0 has not been measured yet. */
export function resolveFilesystemToolbarMode(width: number): 'stacked' | 'inline' {
  return width > 0 && width <= FILESYSTEM_STACKED_TOOLBAR_WIDTH ? 'stacked' : 'inline';
}

/** The panel's text follows the terminal's, and its rows grow with it. In pixels. */
export function resolvePanelMetrics(terminalFontSize = Number.NaN): { fontSize: number; rowHeight: number } {
  const fontSize = Number.isFinite(terminalFontSize) ? clamp(Math.floor(terminalFontSize), 10, 28) : 14;
  return { fontSize, rowHeight: fontSize + 14 };
}
