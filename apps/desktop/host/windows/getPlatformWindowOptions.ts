import { resolveTheme, type TerminalScheme } from '@tovrel/shared/themes/themes.ts';
import type { WindowChrome, WindowOptions } from '../shell/DesktopShell.ts';

/** The height of the page's top bar. */
const OVERLAY_HEIGHT_PX = 38;

/** How a window of this platform should look, in the colours of the theme. */
export function getPlatformWindowOptions(
  themeId: string,
  customThemes: readonly TerminalScheme[] = [],
  platform = process.platform,
): Pick<WindowOptions, 'scheme' | 'chrome'> {
  const scheme = resolveTheme(themeId, customThemes).terminal;
  const chromes: Partial<Record<NodeJS.Platform, WindowChrome>> = {
    win32: {
      titleBar: 'hidden',
      overlay: { color: scheme.background, symbolColor: scheme.foreground, height: OVERLAY_HEIGHT_PX },
    },
    darwin: { titleBar: 'inset' },
    linux: { frame: false },
  };
  return { scheme, chrome: chromes[platform] ?? {} };
}
