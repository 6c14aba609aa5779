import { logger } from '@tovrel/shared/util/logger.ts';
import { importPuttyFile, PUTTY_FILE_TYPES } from '../connections/importPuttyFile.ts';
import { keepKeysSettled } from '../shell/kit/settleKeys.ts';
import { meantKey } from '../shell/meantKey.ts';
import { PUTTY_IMPORT_EVENT } from '../shell/paletteItems.ts';
import { keepTextHistories } from '../shell/undo/keepTextHistories.ts';
import type { AppStore } from '../stores/AppStore.ts';

/** The views that take dropped files themselves. */
const FILE_DROP_TARGETS = '.terminal-host, .filesystem-list, .rich-input-editor';

const log = logger('App');

/** Answers the keys and events that belong to no view, for the life of the page. */
export function listenToPage(store: AppStore): void {
  keepKeysSettled();
  keepTextHistories();
  // In the bubbling phase, so that a terminal can keep the key for its shell.
  addEventListener('keydown', togglePalette);
  if (!import.meta.env.DEV) addEventListener('keydown', withholdDeveloperTools);
  addEventListener('dragover', refuseStrayFiles, { capture: true });
  addEventListener('drop', refuseStrayFiles, { capture: true });
  // Of what the user has saved in another window, or in an editor, the host tells a window only what the windows alone use.
  addEventListener('focus', () => {
    if (!store.settings) return;
    log.inBackground('Reading the settings', Promise.all([store.rereadSettings(), store.loadHostFacts()]));
  });
  offerPuttyImport(store);
  store.closing.follow();
  addEventListener('beforeunload', (event) => store.closing.mayClose() || event.preventDefault());
  flushLayoutBeforeUnload(store);
  addEventListener('pagehide', store.chat.belongings.reportDrafts);
}

function togglePalette(event: KeyboardEvent): void {
  if (!(event.metaKey || event.ctrlKey) || meantKey(event) !== 'k') return;
  event.preventDefault();
  globalThis.__tovrelTogglePalette?.();
}

/** In the browser's own tools, a Delete that was meant for a shell takes a part of the page away. */
function withholdDeveloperTools(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  const isTheirs = (ctrlKey && shiftKey) || (metaKey && altKey);
  if (key === 'F12' || (isTheirs && 'ijc'.includes(meantKey(event)))) event.preventDefault();
}

/** The browser would open the file in the page's place. */
function refuseStrayFiles(event: DragEvent): void {
  const { dataTransfer, target } = event;
  if (!dataTransfer?.types.includes('Files')) return;
  if (target instanceof Element && target.closest(FILE_DROP_TARGETS)) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}

function offerPuttyImport(store: AppStore): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept: PUTTY_FILE_TYPES });
  document.addEventListener(PUTTY_IMPORT_EVENT, () => {
    // Or the same file, chosen again, would be no change.
    input.value = '';
    input.click();
  });
  input.addEventListener('change', () => {
    const file = input.files?.[0];
    const { nothingNew } = store.i18n.t.connections.putty;
    if (file) log.inBackground('Importing PuTTY sessions', importPuttyFile(store, file, nothingNew));
  });
}

/** Once, at the first of the two events; once more after a question that the user may answer by staying. */
function flushLayoutBeforeUnload({ layout }: AppStore): void {
  let isFlushed = false;
  const flush = (event: Event) => {
    if (isFlushed || !layout.isReady) return;
    isFlushed = !event.defaultPrevented;
    layout.persistence.flushPendingSaveSync();
  };
  addEventListener('beforeunload', flush);
  addEventListener('pagehide', flush);
}
