import { withAlpha } from './colors.ts';
import { surfaceColorOf } from './surfaces.ts';
import { COLOR_NAMES, type TerminalScheme } from './themes.ts';

type AnsiColors = Record<(typeof COLOR_NAMES)[number], string>;

export type TerminalWidgetTheme = ReturnType<typeof toTerminalWidgetTheme>;

/** A scheme in the emulator's own terms. Its background is the panel's surface. */
export function toTerminalWidgetTheme(scheme: TerminalScheme) {
  return {
    foreground: scheme.foreground,
    selectionBackground: scheme.selection ?? '#88888888',
    selectionForeground: scheme.selectionForeground,
    // Not transparent: inverse text is drawn in this colour, programs choose theirs by it, and over nothing the
    // graphics processor draws thin, ragged glyphs.
    background: surfaceColorOf(scheme),
    cursor: scheme.cursor,
    cursorAccent: scheme.cursorAccent,
    scrollbarSliderBackground: withAlpha(scheme.foreground, 0.4),
    scrollbarSliderHoverBackground: withAlpha(scheme.foreground, 0.5),
    scrollbarSliderActiveBackground: withAlpha(scheme.foreground, 0.6),
    ...(Object.fromEntries(COLOR_NAMES.map((name, index) => [name, scheme.colors[index]])) as AnsiColors),
  };
}
