// Opens the desktop's window, or runs the headless server with "--server" and where there is no display. With "--dev"
// the pages reload as they are edited.
import './addThreads.mjs';
import { describeMissingBrowser } from '../apps/desktop/host/shell/chromium/describeMissingBrowser.ts';
import { findBrowsers } from '../apps/desktop/host/shell/chromium/findBrowsers.ts';
import { arePagesBuilt } from './builtPages.mjs';
import { installPackages, run } from './machine.mjs';

const unknown = process.argv.slice(2).filter((argument) => !['--dev', '--server'].includes(argument));
if (unknown.length > 0) {
  console.error(
    `There is no option "${unknown.join(' ')}". docs/server.md and docs/desktop.md name the variables that are read.`,
  );
  process.exit(1);
}

const { DISPLAY, WAYLAND_DISPLAY, TOVREL_BROWSER } = process.env;
const hasDisplay = ['darwin', 'win32'].includes(process.platform) || Boolean(DISPLAY || WAYLAND_DISPLAY);
const reloadsPages = process.argv.includes('--dev');

if (process.argv.includes('--server')) {
  await import('../apps/korbackend/src/main.ts');
} else if (hasDisplay) {
  if (
    findBrowsers().length === 0 &&
    (TOVREL_BROWSER || !installPackages('the browser that draws the window', ['chromium']))
  ) {
    console.error(describeMissingBrowser());
    process.exit(1);
  }
  // In a process of its own, so that the host does not carry the bundler for the rest of its life.
  if (!reloadsPages && !arePagesBuilt()) run(process.execPath, ['scripts/buildPages.mjs']);
  await import('../apps/desktop/host/main.ts');
} else if (reloadsPages) {
  console.error('There is no display to open a window on.');
  process.exit(1);
} else {
  console.log('There is no display to open a window on; starting the headless server instead.');
  await import('../apps/korbackend/src/main.ts');
}
