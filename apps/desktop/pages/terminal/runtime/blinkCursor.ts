import type { Terminal } from '@xterm/xterm';
import { followBeat } from '../../shell/kit/showLife.ts';

const BEATS = 4;
/** After a key or a move it stays on for as long as it is otherwise off. */
const STEADY_MS = 500;
/** Whoever has not typed for so long is not looking for the cursor. */
const REST_AFTER_MS = 10_000;

/** Blinks the cursor of the emulator that has the keys, in place of an endless animation of the emulator's own. */
export function blinkCursor(term: Terminal, mountEl: HTMLElement, signal: AbortSignal): void {
  let movedAt = 0;
  let stop: (() => void) | undefined;
  const show = (isShown: boolean) => mountEl.toggleAttribute('data-cursor-off', !isShown);
  const rest = () => {
    stop?.();
    stop = undefined;
    show(true);
  };
  const blink = (step: number) => {
    const restedMs = performance.now() - movedAt;
    if (restedMs > REST_AFTER_MS) rest();
    else show(restedMs < STEADY_MS || step % 2 === 0);
  };
  const wake = () => {
    if (document.activeElement !== term.textarea) return;
    movedAt = performance.now();
    show(true);
    stop ??= followBeat(blink, BEATS);
  };
  term.onCursorMove(wake);
  for (const name of ['focusin', 'keydown'] as const) mountEl.addEventListener(name, wake, { signal });
  mountEl.addEventListener('focusout', rest, { signal });
  signal.addEventListener('abort', rest);
}
