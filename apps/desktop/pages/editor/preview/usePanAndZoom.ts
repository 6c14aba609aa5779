import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useState } from 'react';
import {
  hasScrollableOverflow,
  resolvePreviewWheelZoomMultiplier,
  shouldHandlePreviewWheelZoom,
} from './previewZoom.ts';

/** From the top left corner of a viewport. */
export interface LocalPoint {
  x: number;
  y: number;
}

export function toLocalPoint(viewport: Element, pointer: { clientX: number; clientY: number }): LocalPoint {
  const { left, top } = viewport.getBoundingClientRect();
  return { x: pointer.clientX - left, y: pointer.clientY - top };
}

/** Lets a preview's viewport be dragged, and reports the wheel under Ctrl or Cmd. Answers the viewport's properties. */
export function usePanAndZoom(
  ref: RefObject<HTMLElement | null>,
  zoomBy: (factor: number, at: LocalPoint) => void,
) {
  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (!ref.current || !shouldHandlePreviewWheelZoom(event)) return;
    event.preventDefault();
    event.stopPropagation();
    zoomBy(
      resolvePreviewWheelZoomMultiplier(event.deltaY, event.deltaMode),
      toLocalPoint(ref.current, event),
    );
  });
  // React listens to the wheel passively, and could not keep the browser from zooming the whole page.
  useEffect(() => {
    const listening = new AbortController();
    ref.current?.addEventListener('wheel', (event) => onWheel(event), {
      passive: false,
      signal: listening.signal,
    });
    return () => listening.abort();
  }, [ref]);

  /** The pointer, and the point of the scrolled area that it holds. */
  const [pan, setPan] = useState<{ pointerId: number; x: number; y: number } | null>(null);
  const endPan = ({ pointerId }: PointerEvent) => {
    if (pointerId === pan?.pointerId) setPan(null);
  };
  return {
    className: 'preview-viewport',
    tabIndex: 0,
    'data-panning': pan ? true : undefined,
    onPointerDown(event: PointerEvent) {
      const { currentTarget: viewport, pointerId, clientX, clientY } = event;
      // A press on the viewport itself is one on its scroll bars.
      if (event.button !== 0 || event.target === viewport || !hasScrollableOverflow(viewport)) return;
      event.preventDefault();
      viewport.setPointerCapture(pointerId);
      setPan({ pointerId, x: viewport.scrollLeft + clientX, y: viewport.scrollTop + clientY });
    },
    onPointerMove({ currentTarget: viewport, pointerId, clientX, clientY }: PointerEvent) {
      if (pointerId === pan?.pointerId) viewport.scrollTo(pan.x - clientX, pan.y - clientY);
    },
    onLostPointerCapture: endPan,
  };
}
