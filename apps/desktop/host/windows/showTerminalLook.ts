/*
 * Resolves the chosen theme and cursor settings into one look and hands it to the terminal
 * service, at the start and again after a settings change or a load of the theme configuration.
 * Each time the look is built afresh from both stores, so nothing is kept here between updates.
 * Colours pass through the widget theme first and end as RGB values under numeric keys.
 */
import type { TerminalLook } from '@tovrel/backend/services/terminal/output/HeadlessScreen.ts';
import { BACKGROUND, CURSOR, FOREGROUND } from '@tovrel/backend/services/terminal/output/ScreenColors.ts';
import type { TerminalService } from '@tovrel/backend/services/terminal/TerminalService.ts';
import { mix } from '@tovrel/shared/themes/colors.ts';
import { COLOR_NAMES, resolveTheme } from '@tovrel/shared/themes/themes.ts';
import { toTerminalWidgetTheme } from '@tovrel/shared/themes/toTerminalWidgetTheme.ts';
import { type Colord, colord, extend } from 'colord';
import hwb from 'colord/plugins/hwb';
import lab from 'colord/plugins/lab';
import lch from 'colord/plugins/lch';
import names from 'colord/plugins/names';
import oklab from 'colord/plugins/oklab';
import oklch from 'colord/plugins/oklch';
import type { WindowStores } from '../storage/openWindowStores.ts';

// The user's own themes may name a colour in any way that a browser reads.
extend([names, hwb, lab, lch, oklab, oklch]);

/** Lets programs learn how the windows draw their terminals, now and whenever that changes. */
export function showTerminalLook(
  { uiSettingsStore, themeConfigStore }: WindowStores,
  terminals: Pick<TerminalService, 'useLook'>,
): void {
  const show = () => {
    const { themeId, terminal } = uiSettingsStore.getSettings();
    const { cursorStyle, cursorBlink } = terminal;
    terminals.useLook({
      cursorStyle,
      cursorBlink,
      colors: themeColors(themeId, themeConfigStore.getCustomThemes()),
    });
  };
  show();
  uiSettingsStore.onChange(show);
  // The chosen id may belong to a custom theme, so the look is worked out again once those have
  // been read.
  themeConfigStore.loaded.add(show);
}

function themeColors(...theme: Parameters<typeof resolveTheme>): TerminalLook['colors'] {
  const shown = toTerminalWidgetTheme(resolveTheme(...theme).terminal);
  const cursor = colord(shown.cursor);
  // The named colours are keyed by their position in COLOR_NAMES, so the order of that list
  // matters. A cursor of #ffffff80 is mixed as opaque white with a weight of about 0.5; one that
  // cannot be parsed skips the mixing and is dropped below.
  const numbered: [number, Colord][] = [
    ...COLOR_NAMES.map((name, index): [number, Colord] => [index, colord(shown[name])]),
    [FOREGROUND, colord(shown.foreground)],
    [BACKGROUND, colord(shown.background)],
    // The emulators mix a translucent one with what is below it.
    [
      CURSOR,
      cursor.isValid() ? colord(mix(shown.background, cursor.alpha(1).toHex(), cursor.alpha())) : cursor,
    ],
  ];
  // An invalid colord value would convert to black, so such a colour is left out instead of being
  // reported wrongly.
  const readable = numbered.filter(([, color]) => color.isValid());
  return Object.fromEntries(readable.map(([index, color]) => [index, color.toRgb()]));
}
