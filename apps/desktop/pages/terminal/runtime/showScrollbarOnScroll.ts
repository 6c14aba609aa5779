import type { Terminal } from '@xterm/xterm';

const SCROLLBAR_HIDE_DELAY = 2000;

/** Marks the element for the style sheet while its emulator scrolls, and for a while after. */
export function showScrollbarOnScroll(term: Terminal, element: HTMLElement, signal: AbortSignal): void {
  let hasScrolled = false;
  let scrollHideTimer: ReturnType<typeof setTimeout> | undefined;
  // A flood scrolls a million times a second, so the work waits for the frame.
  term.onScroll(() => {
    hasScrolled = true;
  });
  term.onRender(() => {
    if (!hasScrolled) return;
    hasScrolled = false;
    element.toggleAttribute('data-scrolling', term.buffer.active.baseY > 0);
    clearTimeout(scrollHideTimer);
    scrollHideTimer = setTimeout(() => element.removeAttribute('data-scrolling'), SCROLLBAR_HIDE_DELAY);
  });
  signal.addEventListener('abort', () => clearTimeout(scrollHideTimer));
}
