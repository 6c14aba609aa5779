import { withAlpha } from '@tovrel/shared/colors.ts';
import { COLOR_NAMES, type TerminalScheme } from '@tovrel/shared/themes.ts';

type AnsiColors = Record<(typeof COLOR_NAMES)[number], string>;

export type TerminalWidgetTheme = ReturnType<typeof toTerminalWidgetTheme>;

/** A scheme in the emulator's own terms. With a transparent background the panel's surface shows behind the text. */
export function toTerminalWidgetTheme(scheme: TerminalScheme, { transparentBackground = true } = {}) {
  return {
    foreground: scheme.foreground,
    selectionBackground: scheme.selection ?? '#88888888',
    selectionForeground: scheme.selectionForeground,
    // Though unseen it keeps its hue: inverse text is drawn in it, and programs ask for it to choose their colours.
    background: transparentBackground ? withAlpha(scheme.background, 0) : scheme.background,
    cursor: scheme.cursor,
    cursorAccent: scheme.cursorAccent,
    scrollbarSliderBackground: withAlpha(scheme.foreground, 0.4),
    scrollbarSliderHoverBackground: withAlpha(scheme.foreground, 0.5),
    scrollbarSliderActiveBackground: withAlpha(scheme.foreground, 0.6),
    ...(Object.fromEntries(COLOR_NAMES.map((name, index) => [name, scheme.colors[index]])) as AnsiColors),
  };
}
