/*
 * Derives a window's surfaces and softer texts from a terminal scheme. The background's luminance
 * chooses the palette; a background equal to the palette's own takes its fixed tones, any other
 * gets shades of a base colour.
 */
import { luminance, shade } from './colors.ts';
import type { TerminalScheme } from './themes.ts';

/** What a window adds to a dark scheme. */
export const DARK = {
  colorScheme: 'dark',
  bg: '#0d0d0f',
  own: { surface: '#141417', surface2: '#101013', raised: '#1b1b20', muted: '#b6b6bd', faint: '#8a8a93' },
  shadeBy: { surface: 0.05, surface2: 0.02, raised: 0.08, muted: 0.22, faint: 0.42 },
  border: 'rgba(255, 255, 255, 0.09)',
  borderStrong: 'rgba(255, 255, 255, 0.16)',
  fill: 'rgba(255, 255, 255, 0.055)',
  fillHover: 'rgba(255, 255, 255, 0.09)',
  fillActive: 'rgba(255, 255, 255, 0.13)',
  onPrimary: '#0b0b0d',
  onDanger: '#1a0508',
  onSuccess: '#04220f',
  shadow: '0 10px 30px rgba(0, 0, 0, 0.55)',
};

/**
 * The amounts are negative because shade darkens below zero, where those of DARK lighten.
 */
const LIGHT: typeof DARK = {
  colorScheme: 'light',
  bg: '#ffffff',
  own: { surface: '#ffffff', surface2: '#f6f6f7', raised: '#ffffff', muted: '#55555e', faint: '#8a8a93' },
  shadeBy: { surface: -0.02, surface2: -0.035, raised: -0.055, muted: -0.35, faint: -0.5 },
  border: 'rgba(0, 0, 0, 0.10)',
  borderStrong: 'rgba(0, 0, 0, 0.18)',
  fill: 'rgba(0, 0, 0, 0.04)',
  fillHover: 'rgba(0, 0, 0, 0.07)',
  fillActive: 'rgba(0, 0, 0, 0.10)',
  onPrimary: '#ffffff',
  onDanger: '#ffffff',
  onSuccess: '#ffffff',
  shadow: '0 10px 30px rgba(0, 0, 0, 0.12)',
};

/** How the surfaces and softer texts of a window follow from a scheme. */
export function shadesOf({ background }: TerminalScheme) {
  // A background that is no hex colour has luminance 0.5 and so counts as light.
  const palette = luminance(background) < 0.5 ? DARK : LIGHT;
  // Compares text, not colour: "#fff" is not built in, so its surface is computed as "#fafafa"
  // rather than taken from `own`.
  const isBuiltIn = background.toLowerCase() === palette.bg;
  const tone = (name: keyof typeof palette.own, base: string) =>
    isBuiltIn ? palette.own[name] : shade(base, palette.shadeBy[name]);
  return { palette, isBuiltIn, tone };
}

/** The colour of a panel's body. */
export function surfaceColorOf(scheme: TerminalScheme): string {
  return shadesOf(scheme).tone('surface', scheme.background);
}
