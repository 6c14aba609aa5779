import { insidesOf } from '@tovrel/shared/terminals/emulatorInsides.ts';
import type { Terminal } from '@xterm/xterm';

/**
 * Gives an opened emulator each new size at once. A hidden one would put it off, and meanwhile scroll by its old height:
 * with fewer rows, that leads away from its end.
 */
export function mendHiddenResize(term: Terminal): void {
  insidesOf(term)._renderService._pausedResizeTask.set = (resize) => resize();
}
