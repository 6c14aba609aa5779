import { isDeepStrictEqual } from 'node:util';
import type { ColorRequest } from '@tovrel/shared/terminals/emulatorInsides.ts';
import type { Rgb } from '@tovrel/shared/themes/colors.ts';

/** The numbers by which the emulator knows the colours beside the 256 of the palette. */
export const FOREGROUND = 256;
export const BACKGROUND = 257;
export const CURSOR = 258;

/** The palette's first sixteen and the three beside it, by number. */
export type ThemeColors = Readonly<Record<number, Rgb>>;

const CUBE_LEVELS = [0, 95, 135, 175, 215, 255];

/** The colours of a tab as the windows show them: their theme's, and what the tab's programs have made of those. */
export class ScreenColors {
  /** Without a theme nobody here knows how the tab looks, so that programs get no answer. */
  #theme: ThemeColors = {};
  readonly #set = new Map<number, Rgb>();

  /** Another theme also replaces what programs have set, as it does in a window. */
  useTheme(theme: ThemeColors): void {
    if (isDeepStrictEqual(theme, this.#theme)) return;
    this.#theme = theme;
    this.#set.clear();
  }

  /** Does what a program wants of the colours; answers what the terminal says to that. */
  take(requests: readonly ColorRequest[]): string {
    return requests.map((request) => this.#take(request)).join('');
  }

  /** Output by which another emulator gets the colours that programs have set. */
  get changes(): string {
    return [...this.#set].map(([index, color]) => report(index, color)).join('');
  }

  #take({ type, index, color }: ColorRequest): string {
    if (index === undefined) {
      for (const changed of this.#set.keys()) if (changed < FOREGROUND) this.#set.delete(changed);
    } else if (type === 0) {
      const asked = this.#set.get(index) ?? this.#theme[index] ?? fixedColor(index);
      return asked ? report(index, asked) : '';
    } else if (color) {
      const [r, g, b] = color;
      this.#set.set(index, { r, g, b });
    } else {
      this.#set.delete(index);
    }
    return '';
  }
}

/** A terminal reports a colour in the words by which a program sets it. */
function report(index: number, { r, g, b }: Rgb): string {
  const name = index < FOREGROUND ? `4;${index}` : index - FOREGROUND + 10;
  const channels = [r, g, b].map((channel) => channel.toString(16).padStart(2, '0').repeat(2));
  return `\x1b]${name};rgb:${channels.join('/')}\x1b\\`;
}

/** Themes leave the palette's cube of 216 colours and its 24 greys as they are everywhere. */
function fixedColor(index: number): Rgb | undefined {
  if (index < 16 || index >= FOREGROUND) return undefined;
  if (index >= 232) {
    const grey = 8 + (index - 232) * 10;
    return { r: grey, g: grey, b: grey };
  }
  const level = (step: number) => CUBE_LEVELS[Math.floor((index - 16) / step) % 6]!;
  return { r: level(36), g: level(6), b: level(1) };
}
