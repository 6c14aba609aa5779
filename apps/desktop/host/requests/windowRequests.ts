/*
 * Carries out what a page asks of its own window, opens detached windows and shows context menus.
 * The window is looked up from the page at each request, since it may have closed in the meantime.
 * A menu's result does not come back as the answer to its request but later, as a push to the
 * page.
 */
import type {
  ContextMenuAction,
  ContextMenuRequest,
  WindowRequests,
} from '@tovrel/shared/desktop/windows.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { DesktopShell, RequestHandlers, ShellWindow } from '../shell/DesktopShell.ts';
import type { DesktopWindows } from '../windows/DesktopWindows.ts';
import { OK } from './Collaborators.ts';

const log = logger('Main');

/** Each acts on the window whose page asks, and does nothing when that is gone. */
export function windowRequests(
  shell: DesktopShell,
  windows: DesktopWindows,
): RequestHandlers<keyof WindowRequests> {
  return {
    'window:minimize': (page) => shell.windowOf(page)?.minimize(),
    'window:close': (page) => shell.windowOf(page)?.close(),
    async 'window:maximize'(page) {
      const window = shell.windowOf(page);
      // Works as a toggle. Without a window the condition is undefined, and the other branch does
      // nothing either.
      if (await window?.isMaximized()) await window?.restore();
      else await window?.maximize();
    },
    async 'windowing:openDetached'(page, detachedStateToken, sourceClientId) {
      // A token of nothing but spaces counts as missing; otherwise it is passed on untrimmed.
      if (!detachedStateToken?.trim()) throw new Error('Missing detached state token.');
      if (!shell.windowOf(page)) throw new Error('Failed to resolve source window.');
      await windows.createWindow({ role: 'detached', detachedStateToken, sourceClientId });
      return OK;
    },
    'ui:showContextMenu'(page, request) {
      const window = shell.windowOf(page);
      // Not awaited, so the request ends while the menu may still be open.
      if (window) log.inBackground('Showing a context menu', showContextMenu(window, request));
    },
  };
}

/**
 * Shows the menu and sends the chosen action with the id from the request, by which the page can
 * tell which menu it belongs to.
 */
async function showContextMenu(
  window: ShellWindow,
  { id, canCopy, canPaste, canRename }: ContextMenuRequest,
): Promise<void> {
  const entries: { label: string; enabled: boolean; action: ContextMenuAction['action'] }[] = [
    { label: 'Copy', enabled: canCopy, action: 'copy' },
    { label: 'Paste', enabled: canPaste, action: 'paste' },
  ];
  // Rename is left out when it is not possible, whereas Copy and Paste stay visible but disabled.
  if (canRename) entries.push({ label: 'Rename', enabled: true, action: 'rename' });
  // The menu answers an index into this same array, so 1 is Paste. A dismissed menu gives null,
  // which becomes -1, finds no entry and sends nothing.
  const chosen = entries[(await window.popupMenu(entries)) ?? -1];
  if (chosen) window.page.send('ui:contextMenuAction', { id, action: chosen.action });
}
