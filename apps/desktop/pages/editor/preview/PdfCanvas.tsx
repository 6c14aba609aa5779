/*
 * Opens a PDF from its Base64 text and draws the current page on a canvas, with a toolbar for
 * paging and zooming. One effect opens the document for each new content, a second draws whenever
 * document, page, zoom or width changes. Both go through `runUntilSuperseded`, so a late answer
 * from older work cannot overwrite newer state. A zoom leaves its anchor in a ref, and the scroll
 * position is corrected from it once the page has been drawn.
 */
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { FileText, Minus, Plus } from 'lucide-react';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Toolbar } from '../../shell/kit/Toolbar.tsx';
import { useElementSize } from '../../shell/kit/useElementSize.ts';
import { PreviewFailure } from './PreviewFailure.tsx';
import { drawPdfPage, openPdfDocument } from './pdfRenderer.ts';
import { resolveAnchoredPreviewScrollOffset, ZOOM_EPSILON } from './previewZoom.ts';
import { type LocalPoint, usePanAndZoom } from './usePanAndZoom.ts';

const MIN_ZOOM = 0.5;
const MAX_ZOOM = 3;
const ZOOM_STEP = 0.2;

type Label =
  'loadingDocument' | 'renderingPage' | 'previousPage' | 'nextPage' | 'zoomIn' | 'zoomOut' | 'renderError';

export interface PdfPreviewProps {
  contentBase64: string;
  filePath: string;
  labels: Record<Label, string> & { pageLabel(current: number, total: number): string };
}

/** What was in view before a zoom that has not been drawn yet. */
interface ZoomAnchor {
  pointer: LocalPoint;
  scroll: LocalPoint;
  oldScale: number;
}

/** One page of a PDF at a time, drawn on a canvas and fitted to the width. */
export function PdfCanvas({ contentBase64, filePath, labels }: PdfPreviewProps) {
  const container = useRef<HTMLElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const anchor = useRef<ZoomAnchor | null>(null);
  const { width: containerWidth, height } = useElementSize(container);
  const [pdf, setPdf] = useState<PDFDocumentProxy | null>(null);
  // Null means no failure. An empty string is a failure without a message, for which
  // `labels.renderError` is shown, so test against null and not for truth.
  const [failure, setFailure] = useState<string | null>(null);
  const [pageNumber, setPageNumber] = useState(1);
  const [zoom, setZoom] = useState(1);
  const [rendering, setRendering] = useState(false);

  useEffect(() => {
    setPdf(null);
    setFailure(null);
    setPageNumber(1);
    setZoom(1);
    // The cleanup matters after success too: the abort makes `openPdfDocument` destroy the
    // document when the content changes or the component goes away.
    return runUntilSuperseded((signal) => openPdfDocument(contentBase64, signal), setPdf, setFailure);
  }, [contentBase64]);

  useEffect(() => {
    const target = canvas.current;
    // The canvas is mounted by the render that first has a document, so the ref is filled when
    // this effect sees `pdf`. A width of 0 leaves nothing to fit to; a later width runs the effect
    // again.
    if (!pdf || !target || containerWidth === 0) return;
    setRendering(true);
    const onDrawn = () => {
      setRendering(false);
      // `drawPdfPage` gives the canvas its new size, so a scroll made before that would be limited
      // by the old one.
      if (anchor.current) container.current?.scrollTo(scrollFor(anchor.current, zoom));
      anchor.current = null;
    };
    const draw = (signal: AbortSignal) =>
      drawPdfPage(pdf, target, { pageNumber, zoom, containerWidth }, signal);
    return runUntilSuperseded(draw, onDrawn, setFailure);
  }, [pdf, pageNumber, zoom, containerWidth]);

  // The toolbar's buttons pass no pointer, so they zoom around the middle of the viewport.
  const zoomTo = (wanted: number, pointer = { x: containerWidth / 2, y: height / 2 }) => {
    const target = clamp(wanted, MIN_ZOOM, MAX_ZOOM);
    // A zoom that changes nothing must not set an anchor, since no drawing would follow to use it
    // up.
    if (!container.current || Math.abs(target - zoom) < ZOOM_EPSILON) return;
    const { scrollLeft: x, scrollTop: y } = container.current;
    // The order of the spread counts: a waiting anchor keeps its scroll and scale, and the pointer
    // is the latest. Going from 1 to 1.2 to 1.4 before a drawing is done leaves `oldScale` at 1,
    // the zoom at which `scroll` was read.
    anchor.current = { scroll: { x, y }, oldScale: zoom, ...anchor.current, pointer };
    setZoom(target);
  };
  const gestures = usePanAndZoom(container, (factor, at) => zoomTo(zoom * factor, at));

  const pageCount = pdf?.numPages ?? 0;
  const loading = !pdf && failure === null;
  return (
    <>
      <Toolbar className="pdf-toolbar">
        <Button
          size="sm"
          variant="ghost"
          disabled={pageNumber <= 1}
          onClick={() => setPageNumber(pageNumber - 1)}
        >
          {labels.previousPage}
        </Button>
        <span className="truncate tabular">{pdf ? labels.pageLabel(pageNumber, pageCount) : filePath}</span>
        <Button
          size="sm"
          variant="ghost"
          disabled={pageNumber >= pageCount}
          onClick={() => setPageNumber(pageNumber + 1)}
        >
          {labels.nextPage}
        </Button>
        <IconButton
          icon={Minus}
          className="pdf-toolbar__zoom-out"
          label={labels.zoomOut}
          disabled={loading || zoom <= MIN_ZOOM}
          onClick={() => zoomTo(zoom - ZOOM_STEP)}
        />
        <span className="tabular">{Math.round(zoom * 100)}%</span>
        <IconButton
          icon={Plus}
          label={labels.zoomIn}
          disabled={loading || zoom >= MAX_ZOOM}
          onClick={() => zoomTo(zoom + ZOOM_STEP)}
        />
      </Toolbar>
      <div className="pdf-body">
        <section ref={container} aria-label={filePath} {...gestures}>
          {loading && <EmptyState icon={FileText}>{labels.loadingDocument}</EmptyState>}
          {failure !== null && <PreviewFailure message={failure || labels.renderError} />}
          {pdf && failure === null && (
            <div className="pdf-stage" data-grabbable>
              <canvas ref={canvas} role="img" aria-label={filePath} />
            </div>
          )}
        </section>
        {rendering && failure === null && <span className="pdf-rendering">{labels.renderingPage}</span>}
      </div>
    </>
  );
}

/** Answers the way to supersede the work; after that, neither its result nor its failure counts. */
function runUntilSuperseded<Result>(
  work: (signal: AbortSignal) => Promise<Result>,
  onResult: (result: Result) => void,
  onFailure: (message: string) => void,
): () => void {
  const run = new AbortController();
  // Both handlers look at the signal when the promise settles, so work that ignores the abort is
  // still silenced.
  work(run.signal).then(
    (result) => run.signal.aborted || onResult(result),
    (error) => run.signal.aborted || onFailure(messageOf(error).trim()),
  );
  return () => run.abort();
}

/**
 * Zoom factors can stand in for scales because the old one divides and the new one multiplies.
 * With a scroll of 100, the pointer at 50 and a zoom from 1 to 2, the result is 150 * 2 - 50 =
 * 250.
 */
function scrollFor({ pointer, scroll, oldScale }: ZoomAnchor, newScale: number): ScrollToOptions {
  const offset = (axis: 'x' | 'y') =>
    resolveAnchoredPreviewScrollOffset({
      scrollOffset: scroll[axis],
      pointerOffset: pointer[axis],
      oldScale,
      newScale,
    });
  return { left: offset('x'), top: offset('y') };
}
