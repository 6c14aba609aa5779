// Runs before the page's own scripts: builds `korvash`, and makes an application's window of a browser's.
import './shell/shell.css';
import { logger } from '@tovrel/shared/util/logger.ts';
import { createBridge } from './createBridge.ts';
import { HostConnection } from './HostConnection.ts';
import { askSavePath } from './shell/askSavePath.ts';
import { guardNavigation } from './shell/guardNavigation.ts';
import { locateArrivingFiles } from './shell/locateArrivingFiles.ts';
import { createPopupMenu } from './shell/popupMenu.ts';
import { suppressBrowserActions } from './shell/suppressBrowserActions.ts';

const log = logger('bridge');

/** A resize has come to rest after this long. */
const RESIZE_REST_MS = 200;

const { id, platform } = korvashPage;
const host = new HostConnection(id, {
  caughtUp: () => null,
  menu: createPopupMenu(),
  savePath: askSavePath,
});
const getPathForFile = locateArrivingFiles((count) => host.request('shell:locateFiles', count));
globalThis.korvash = createBridge(host, { platform, getPathForFile });

guardNavigation((url) => log.inBackground('Opening a link', host.request('shell:openExternal', url)));
suppressBrowserActions(platform);

const turnHere = (isPress: boolean) =>
  log.inBackground('Telling of a turn', host.request('shell:turnedTo', isPress));
addEventListener('focus', () => turnHere(false));
// The first press of a double click may have asked for a window.
addEventListener('mousedown', ({ detail }) => detail === 1 && turnHere(true), { capture: true });

const measure = () => log.inBackground('Measuring the window', host.request('shell:measure'));
let resizeTimer: ReturnType<typeof setTimeout> | undefined;
addEventListener('resize', () => {
  clearTimeout(resizeTimer);
  resizeTimer = setTimeout(measure, RESIZE_REST_MS);
});
addEventListener('beforeunload', measure);
