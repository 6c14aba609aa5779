/*
 * Shows an image scaled to its viewport, or a failure message once it cannot be loaded. The load
 * event supplies the natural size, and `layOutImage` derives position and scale from that, the
 * measured room and the user's zoom. Wheel and double click both end in `zoomTo`, which notes the
 * point under the pointer before it changes the scale. A layout effect then scrolls that point
 * back under the pointer.
 */
import { type MouseEvent, type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react';
import { useElementSize } from '../../shell/kit/useElementSize.ts';
import { layOutImage, type Size, toggledUserScale } from './imageLayout.ts';
import { PreviewFailure } from './PreviewFailure.tsx';
import { resolveAnchoredPreviewScrollOffsetFromCoordinate, ZOOM_EPSILON } from './previewZoom.ts';
import { type LocalPoint, toLocalPoint, usePanAndZoom } from './usePanAndZoom.ts';
import './preview.css';

interface ImagePreviewProps {
  src: string;
  alt: string;
  errorMessage: string;
}

/** An image fitted to its place, which can be zoomed around the pointer and dragged. */
export function ImagePreview({ src, alt, errorMessage }: ImagePreviewProps) {
  const viewport = useRef<HTMLDivElement>(null);
  const room = useElementSize(viewport);
  const [loaded, setLoaded] = useState<{ src: string; naturalSize: Size | null } | null>(null);
  // Undefined while `src` loads, null when it failed. A result noted for an earlier `src` counts
  // as still loading.
  const naturalSize = loaded?.src === src ? loaded.naturalSize : undefined;
  const [userScale, setUserScale] = useState(1);
  const layout = naturalSize && layOutImage(room, naturalSize, userScale);

  /** Where the pointer was at a zoom, and the point of the image under it. */
  const anchor = useRef<{ pointer: LocalPoint; coordinate: LocalPoint } | null>(null);
  const zoomTo = (wanted: number, pointer: LocalPoint) => {
    if (!layout || !viewport.current) return;
    // The layout applies the limits first, so a zoom against a limit ends below and leaves no
    // anchor behind for a later render.
    const target = layOutImage(room, naturalSize, wanted).userScale;
    if (Math.abs(target - layout.userScale) < ZOOM_EPSILON) return;
    const { scrollLeft, scrollTop } = viewport.current;
    // With a scroll of 100, the pointer at 66, the image starting at 16 and a scale of 2, this is
    // (100 + 66 - 16) / 2 = 75 in the image's own pixels.
    const x = (scrollLeft + pointer.x - layout.content.left) / layout.displayScale;
    const y = (scrollTop + pointer.y - layout.content.top) / layout.displayScale;
    anchor.current = { pointer, coordinate: { x, y } };
    setUserScale(target);
  };
  // Runs after each render and before painting, when the stage already has its new size; scrolling
  // sooner would be cut off at the old range. Clearing the anchor keeps other renders from
  // scrolling.
  useLayoutEffect(() => {
    if (!anchor.current || !layout) return;
    const { pointer, coordinate } = anchor.current;
    anchor.current = null;
    const offset = (axis: 'x' | 'y', contentOffset: number) =>
      resolveAnchoredPreviewScrollOffsetFromCoordinate({
        coordinate: coordinate[axis],
        pointerOffset: pointer[axis],
        newScale: layout.displayScale,
        contentOffset,
      });
    viewport.current?.scrollTo(offset('x', layout.content.left), offset('y', layout.content.top));
  });

  const gestures = usePanAndZoom(viewport, (factor, at) => layout && zoomTo(layout.userScale * factor, at));
  const toggleZoom = (event: MouseEvent) =>
    layout && zoomTo(toggledUserScale(layout), toLocalPoint(event.currentTarget, event));
  const onLoad = ({ currentTarget: { naturalWidth, naturalHeight } }: SyntheticEvent<HTMLImageElement>) => {
    // `layOutImage` divides by these sides, so a reported 0 becomes 1.
    setLoaded({ src, naturalSize: { width: naturalWidth || 1, height: naturalHeight || 1 } });
    setUserScale(1);
  };

  const overflows =
    layout && (layout.content.width > room.width + 1 || layout.content.height > room.height + 1);
  return (
    <section ref={viewport} aria-label={alt} {...gestures} onDoubleClick={toggleZoom}>
      {naturalSize === null ? (
        <PreviewFailure message={errorMessage} />
      ) : (
        <div className="image-stage" data-grabbable={overflows || undefined} style={layout?.stage}>
          <img
            src={src}
            alt={alt}
            decoding="async"
            draggable={false}
            style={layout?.content ?? { width: 1, height: 1, visibility: 'hidden' }}
            onLoad={onLoad}
            onError={() => setLoaded({ src, naturalSize: null })}
          />
        </div>
      )}
    </section>
  );
}
