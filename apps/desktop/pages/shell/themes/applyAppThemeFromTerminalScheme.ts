import { contrast, hexToRgb, mix, rgbToCssValue, shade } from '@tovrel/shared/themes/colors.ts';
import { DARK, shadesOf, surfaceColorOf } from '@tovrel/shared/themes/surfaces.ts';
import type { TerminalScheme } from '@tovrel/shared/themes/themes.ts';

/** All text, mixed as in the tokens: so much of one colour over another. */
const TEXTS = [
  { name: '--text-1', of: 'text', share: 1, over: 'background' },
  { name: '--text-2', of: 'text', share: 0.82, over: 'background' },
  { name: '--text-3', of: 'text', share: 0.68, over: 'background' },
  { name: '--text-accent', of: 'accent', share: 0.8, over: 'text' },
  { name: '--text-agent', of: 'accent2', share: 0.8, over: 'text' },
  { name: '--text-danger', of: 'danger', share: 0.78, over: 'text' },
  { name: '--text-success', of: 'success', share: 0.62, over: 'text' },
  { name: '--text-warning', of: 'warning', share: 0.56, over: 'text' },
  { name: '--text-absent', of: 'danger', share: 0.4, over: 'text' },
] as const;

/** What WCAG 2 asks of small text. */
const READABLE_CONTRAST = 4.5;
/** The selection and the fill of a control, as strong as in the tokens. */
const SELECTION_SHARE = 0.12;
const FILL_SHARE = 0.055;

const FALLBACK_RING_RGB = '96, 165, 250';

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
  const colors = { text: fg, background, accent, accent2, danger, success, warning };
  // The tokens suit the built-in schemes, and a colour that cannot be read here the browser mixes all the same.
  const isMixed = isBuiltIn || Object.values(colors).some((color) => !hexToRgb(color));
  const away = palette === DARK ? 1 : -1;
  const filled = (surface: string) => shade(surface, FILL_SHARE * away);
  const grounds = [
    mix(filled(surfaceColorOf(scheme)), accent, SELECTION_SHARE),
    filled(tone('raised', background)),
  ];
  for (const { name, of, share, over } of TEXTS) {
    if (isMixed) style.removeProperty(name);
    else set(readable(mix(colors[over], colors[of], share), grounds, away), name);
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
  set(readableOn(accent, palette.onPrimary), '--color-on-primary');
  set(readableOn(danger, palette.onDanger), '--color-on-danger');
  set(palette.onSuccess, '--color-on-success');
  set(`rgba(${accentRgb ?? FALLBACK_RING_RGB}, 0.55)`, '--color-ring');
  set(palette.bg, '--color-ring-offset');
  set(palette.shadow, '--shadow-md', '--shadow');
  // What the browser still paints itself (date pickers, resize grips) follows this one.
  set(palette.colorScheme, 'color-scheme');
}

/** The colour, moved away from the grounds only as far as it must be to be read on each: many schemes are soft. */
function readable(color: string, grounds: readonly string[], away: number): string {
  let text = color;
  for (let step = 0.02; step <= 1 && !isReadable(text, grounds); step += 0.02)
    text = shade(color, step * away);
  return text;
}

/** The usual text of a solid fill, or whichever of black and white is read better there. */
function readableOn(fill: string, usual: string): string {
  if (!hexToRgb(fill) || isReadable(usual, [fill])) return usual;
  return contrast('#000000', fill) > contrast('#ffffff', fill) ? '#000000' : '#ffffff';
}

function isReadable(text: string, grounds: readonly string[]): boolean {
  return grounds.every((ground) => contrast(text, ground) >= READABLE_CONTRAST);
}

function byteTriple(color: string): string | undefined {
  const rgb = hexToRgb(color);
  return rgb ? rgbToCssValue(rgb) : undefined;
}
