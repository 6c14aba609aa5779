import type { MouseEvent } from 'react';

/** Nobody has seen what came under the pointer since the first click. Whoever closes tab after tab takes longer. */
const DOUBLE_CLICK_MS = 180;

let latestClickMs = Number.NEGATIVE_INFINITY;

/** For the cross of a tab, behind which the next one slides to the same place: a double click closes only the first. */
export function unlessDoubleClick(close: () => void) {
  return ({ detail: clicks, timeStamp }: MouseEvent): void => {
    const isDoubleClick = clicks > 1 && timeStamp - latestClickMs < DOUBLE_CLICK_MS;
    latestClickMs = timeStamp;
    if (!isDoubleClick) close();
  };
}
