import { contrast, hexToRgb, luminance, mix, rgbToCssValue, shade } from '@tovrel/shared/themes/colors.ts';
import type { TerminalScheme } from '@tovrel/shared/themes/themes.ts';

const DARK = {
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

/** How much of the foreground the lesser shades of text hold at least, and the contrast that they shall have. */
const LESSER_TEXTS = [
  { name: '--text-2', share: 0.82, contrast: 6 },
  { name: '--text-3', share: 0.68, contrast: 4.5 },
];

const FALLBACK_RING_RGB = '96, 165, 250';

function shadesOf({ background }: TerminalScheme) {
  const palette = luminance(background) < 0.5 ? DARK : LIGHT;
  const isBuiltIn = background.toLowerCase() === palette.bg;
  const tone = (name: keyof typeof palette.own, base: string) =>
    isBuiltIn ? palette.own[name] : shade(base, palette.shadeBy[name]);
  return { palette, isBuiltIn, tone };
}

/** The colour of a panel's body. */
export function surfaceColorOf(scheme: TerminalScheme): string {
  return shadesOf(scheme).tone('surface', scheme.background);
}

/** Colours the whole page after a terminal scheme, by the variables that the tokens are mixed from. */
export function applyAppThemeFromTerminalScheme(
  scheme: TerminalScheme,
  style: Pick<CSSStyleDeclaration, 'setProperty' | 'removeProperty'> = document.documentElement.style,
): void {
  const { foreground: fg, background } = scheme;
  const [, danger, success, warning, accent, accent2] = scheme.colors;
  const { palette, isBuiltIn, tone } = shadesOf(scheme);
  const set = (value: string | undefined, ...names: string[]) => {
    if (value !== undefined) for (const name of names) style.setProperty(name, value);
  };
  const accentRgb = byteTriple(accent);

  set(isBuiltIn ? palette.bg : background, '--color-bg', '--app-bg');
  set(surfaceColorOf(scheme), '--color-surface', '--panel-bg');
  set(tone('surface2', background), '--color-surface-2', '--panel-bg-2');
  set(tone('raised', background), '--color-surface-raised');
  set(fg, '--color-fg', '--fg');
  set(tone('muted', fg), '--color-fg-muted', '--fg-muted');
  set(tone('faint', fg), '--color-fg-faint', '--fg-faint');
  for (const text of LESSER_TEXTS) {
    const share = isBuiltIn ? text.share : readableShare(scheme, text);
    set(`color-mix(in srgb, ${fg} ${Math.round(share * 100)}%, ${background})`, text.name);
  }
  set(palette.border, '--color-border', '--border');
  set(palette.borderStrong, '--color-border-strong', '--border-strong');
  set(palette.fill, '--color-fill', '--control-bg');
  set(palette.fillHover, '--color-fill-hover', '--control-bg-hover');
  set(palette.fillActive, '--color-fill-active', '--control-bg-active');
  set(accent, '--color-primary', '--accent');
  set(accentRgb, '--color-primary-rgb', '--accent-rgb');
  if (!accentRgb) style.removeProperty('--color-primary-rgb');
  set(accent2, '--color-secondary', '--accent-2');
  set(byteTriple(accent2), '--color-secondary-rgb');
  set(danger, '--color-danger', '--danger');
  set(success, '--color-success', '--success');
  set(warning, '--color-warning', '--warning');
  set(palette.onPrimary, '--color-on-primary');
  set(palette.onDanger, '--color-on-danger');
  set(palette.onSuccess, '--color-on-success');
  set(`rgba(${accentRgb ?? FALLBACK_RING_RGB}, 0.55)`, '--color-ring');
  set(palette.bg, '--color-ring-offset');
  set(palette.shadow, '--shadow-md', '--shadow');
  // What the browser still paints itself (date pickers, resize grips) follows this one.
  set(palette.colorScheme, 'color-scheme');
}

/** Where the scheme's own text is soft, it has little contrast to give away. */
function readableShare(
  scheme: TerminalScheme,
  { share, contrast: wanted }: (typeof LESSER_TEXTS)[number],
): number {
  const { foreground, background } = scheme;
  const surface = surfaceColorOf(scheme);
  let readable = share;
  while (readable < 1 && contrast(mix(background, foreground, readable), surface) < wanted) readable += 0.02;
  return Math.min(readable, 1);
}

function byteTriple(color: string): string | undefined {
  const rgb = hexToRgb(color);
  return rgb ? rgbToCssValue(rgb) : undefined;
}
