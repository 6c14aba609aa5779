import { clamp } from '../util/clamp.ts';

export interface Rgb {
  r: number;
  g: number;
  b: number;
}

/** The channels of "#rgb" or "#rrggbb"; null for every other way to write a colour. */
export function hexToRgb(text: string): Rgb | null {
  const digits = text.replace('#', '').trim();
  if (!/^([0-9a-f]{3}){1,2}$/i.test(digits)) return null;
  const value = Number.parseInt(digits.length === 3 ? digits.replace(/./g, '$&$&') : digits, 16);
  return { r: value >> 16, g: (value >> 8) & 0xff, b: value & 0xff };
}

export function rgbToHex(r: number, g: number, b: number): string {
  const pair = (channel: number) => clamp(Math.round(channel), 0, 255).toString(16).padStart(2, '0');
  return `#${pair(r)}${pair(g)}${pair(b)}`;
}

/** The channels as they stand inside `rgb()`. */
export function rgbToCssValue({ r, g, b }: Rgb): string {
  return `${r}, ${g}, ${b}`;
}

/** The relative luminance of WCAG 2, from 0 to 1; 0.5 for a colour that does not parse. */
export function luminance(color: string): number {
  const rgb = hexToRgb(color);
  if (!rgb) return 0.5;
  const linear = (channel: number) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(rgb.r) + 0.7152 * linear(rgb.g) + 0.0722 * linear(rgb.b);
}

/** The contrast of two colours by WCAG 2, from 1 to 21. */
export function contrast(one: string, other: string): number {
  const [darker, lighter] = [luminance(one), luminance(other)].sort((a, b) => a - b) as [number, number];
  return (lighter + 0.05) / (darker + 0.05);
}

/** Moves a colour towards white (up to 1) or black (down to -1); one that does not parse comes back as it is. */
export function shade(color: string, amount: number): string {
  const rgb = hexToRgb(color);
  if (!rgb) return color;
  const target = amount < 0 ? 0 : 255;
  const move = (channel: number) => channel + (target - channel) * Math.abs(amount);
  return rgbToHex(move(rgb.r), move(rgb.g), move(rgb.b));
}

/** The opaque colour that `share` of `tint` over `base` gives; one that does not parse counts as black. */
export function mix(base: string, tint: string, share: number): string {
  const [from, to] = [hexToRgb(base), hexToRgb(tint)];
  const channel = (name: keyof Rgb) => (from?.[name] ?? 0) * (1 - share) + (to?.[name] ?? 0) * share;
  return rgbToHex(channel('r'), channel('g'), channel('b'));
}

/** A hex colour made translucent; any other colour comes back as it is. */
export function withAlpha(color: string, alpha: number): string {
  const rgb = color.startsWith('#') ? hexToRgb(color) : null;
  return rgb ? `rgba(${rgbToCssValue(rgb)}, ${alpha})` : color;
}
