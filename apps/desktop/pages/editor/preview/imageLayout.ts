import { clamp } from '@tovrel/shared/util/clamp.ts';
import { PREVIEW_PADDING } from './previewZoom.ts';

const MIN_USER_SCALE = 0.25;
const MIN_DISPLAY_SCALE = 0.05;
const MAX_DISPLAY_SCALE = 8;

export interface Size {
  width: number;
  height: number;
}

export interface ImageLayout {
  /** At which the whole image is in view; it never enlarges. */
  fitScale: number;
  /** The user's zoom on top of the fit, within its limits. */
  userScale: number;
  displayScale: number;
  /** The image on the stage. */
  content: Size & { left: number; top: number };
  /** The area that scrolls. */
  stage: Size;
}

export function layOutImage(viewport: Size, natural: Size, wantedUserScale: number): ImageLayout {
  const margins = 2 * PREVIEW_PADDING;
  const fit = (side: keyof Size) => Math.max(1, viewport[side] - margins) / natural[side];
  const fitScale = clamp(Math.min(fit('width'), fit('height')), MIN_DISPLAY_SCALE, 1);
  const userScale = clamp(wantedUserScale, MIN_USER_SCALE, MAX_DISPLAY_SCALE / fitScale);
  const displayScale = clamp(fitScale * userScale, MIN_DISPLAY_SCALE, MAX_DISPLAY_SCALE);
  const width = Math.max(1, natural.width * displayScale);
  const height = Math.max(1, natural.height * displayScale);
  const stage = {
    width: Math.max(viewport.width, width + margins),
    height: Math.max(viewport.height, height + margins),
  };
  const content = { width, height, left: (stage.width - width) / 2, top: (stage.height - height) / 2 };
  return { fitScale, userScale, displayScale, content, stage };
}

/** A double click goes to and fro between the fit and the natural size, or twice that where the two are alike. */
export function toggledUserScale({ userScale, fitScale }: ImageLayout): number {
  if (userScale > 1.05) return 1;
  return fitScale >= 0.98 ? 2 : 1 / fitScale;
}
