import { isDeepStrictEqual } from 'node:util';
import type { Display } from '../DesktopShell.ts';

/** A display as the browser tells it. */
export interface ScreenInfo {
  id: string;
  isPrimary: boolean;
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
  colorDepth: number;
  orientation: { angle: number };
}

export function toDisplay(screen: ScreenInfo): Display {
  return {
    id: screen.id,
    primary: screen.isPrimary,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    },
    scaleFactor: screen.devicePixelRatio,
    rotation: screen.orientation.angle,
    colorDepth: screen.colorDepth,
  };
}

/** What has changed of the displays that were there before. */
export function changedMetrics(before: readonly Display[], after: readonly Display[]): (keyof Display)[] {
  const changed = after.flatMap((display) => {
    const former = before.find(({ id }) => id === display.id) ?? display;
    const metrics = Object.keys(display) as (keyof Display)[];
    return metrics.filter((metric) => !isDeepStrictEqual(display[metric], former[metric]));
  });
  return [...new Set(changed)];
}
