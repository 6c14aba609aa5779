import { useLayoutEffect } from 'react';

/**
 * Runs `place` before the paint of each render of a floating layer, and whenever the window changes its size or
 * anything scrolls. Scroll events do not bubble, so they are caught on their way down.
 */
export function usePlacement(place: (cause?: Event) => void): void {
  useLayoutEffect(() => {
    place();
    const listening = new AbortController();
    window.addEventListener('resize', place, { signal: listening.signal });
    window.addEventListener('scroll', place, { signal: listening.signal, capture: true });
    return () => listening.abort();
  });
}
