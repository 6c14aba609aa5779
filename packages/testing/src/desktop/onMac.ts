import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopHome } from './DesktopHome.ts';
import { HOST_MAIN } from './HostProcess.ts';

const SAY_SO = `Object.defineProperty(process, 'platform', { value: 'darwin' })`;

/** Under these options the host takes the machine for a Mac, and tells its pages so. */
export const onMac = {
  command: [
    // First, since its program is that of the real system.
    ...['--import', import.meta.resolve('@lydell/node-pty')],
    ...['--import', `data:text/javascript,${SAY_SO}`],
    HOST_MAIN,
  ],
  prepare({ path }: DesktopHome): void {
    mkdirSync(join(path, 'Library'));
    symlinkSync(join(path, '.config'), join(path, 'Library/Application Support'));
  },
};
