import { logger } from '@tovrel/shared/util/logger.ts';
import { WebLinksAddon } from '@xterm/addon-web-links';
import type { Terminal } from '@xterm/xterm';
import { isMacPlatform } from '../../shell/state/platform.ts';

const log = logger('Terminal');

/**
 * Opens addresses and links by Ctrl+click (Cmd+click). A plain click gives the terminal the focus or begins a selection,
 * and the emulator takes each of them for a wish to follow the link below.
 */
export function attachLinks(term: Terminal, describeOpening: (key: string) => string): void {
  const [key, isHeld] = isMacPlatform()
    ? ['Cmd', (event: MouseEvent) => event.metaKey]
    : ['Ctrl', (event: MouseEvent) => event.ctrlKey];
  const activate = (event: MouseEvent, url: string) => {
    if (event.button === 0 && isHeld(event) && !term.hasSelection())
      log.inBackground('Opening a link', korvash.system.openExternal(url));
  };
  // The text of a link that a program writes as such can say anything: the tooltip says where it leads.
  const hover = (_event: MouseEvent, url: string) =>
    term.element?.setAttribute('title', `${url}\n${describeOpening(key)}`);
  const leave = () => term.element?.removeAttribute('title');
  term.options.linkHandler = { activate, hover, leave };
  term.loadAddon(new WebLinksAddon(activate, { hover, leave }));
}
