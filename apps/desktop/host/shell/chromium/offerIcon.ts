import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { APP_DIR } from '../application.ts';
import { WINDOW_CLASS } from './Browser.ts';
import { OPENING_PATH, PAGE_HOST } from './PageServer.ts';

const log = logger('Main');

/** With which Chromium and Chrome, Brave and Edge begin the ID of a window under Wayland. */
const ID_PREFIXES = ['chrome', 'brave', 'msedge'];

/**
 * Gives the windows of a kind their icon in the docks of Linux desktops. Those look for a description of the program: by
 * its class under X, and under Wayland by an ID that the browser makes of the address on which the window opens.
 */
export function offerIcon(kind: string): void {
  if (process.platform !== 'linux') return;
  const command = [process.execPath, join(APP_DIR, '../../scripts/start.mjs')];
  const entry = `[Desktop Entry]
Type=Application
Name=Tovrel
Exec=${command.map(quoteArgument).join(' ')}
Icon=${join(APP_DIR, 'pages/public/icon.svg').replaceAll('\\', '\\\\')}
StartupWMClass=${WINDOW_CLASS}
NoDisplay=true
`;
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications');
  const name = `${PAGE_HOST}_${OPENING_PATH.replaceAll('/', '_')}${kind}`;
  log.attempt('Offering the icon', undefined, () => {
    mkdirSync(folder, { recursive: true });
    for (const prefix of ID_PREFIXES) writeFileSync(join(folder, `${prefix}-${name}-Default.desktop`), entry);
  });
}

/** As a desktop entry wants it: quoted for the command line, and its backslashes once more for the file. */
function quoteArgument(argument: string): string {
  const quoted = argument.replaceAll(/["`$\\]/g, '\\$&').replaceAll('%', '%%');
  return `"${quoted.replaceAll('\\', '\\\\')}"`;
}
