/*
 * Loads pdf.js on demand, opens documents with it and draws single pages on a given canvas.
 * Callers open a document first and hand it to `drawPdfPage`; an abort signal ends either kind of
 * work.
 */
import { clamp } from '@tovrel/shared/util/clamp.ts';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { PREVIEW_PADDING } from './previewZoom.ts';
import { base64ToBytes } from './useObjectUrl.ts';

const MIN_RENDER_SCALE = 0.25;
const MAX_RENDER_SCALE = 4;
const MIN_AVAILABLE_WIDTH = 160;

let pdfRendererRuntimePromise: Promise<typeof import('pdfjs-dist')> | undefined;

/** The renderer is large and seldom needed, so it is fetched when it first is. */
function loadPdfRendererRuntime() {
  pdfRendererRuntimePromise ??= import('pdfjs-dist/legacy/build/pdf.mjs').then((renderer) => {
    if (!renderer.getDocument) throw new Error('PDF runtime failed to load.');
    const pdfWorkerSrc = new URL('pdfjs-dist/legacy/build/pdf.worker.min.mjs', import.meta.url);
    renderer.GlobalWorkerOptions.workerSrc = pdfWorkerSrc.href;
    return renderer;
  });
  return pdfRendererRuntimePromise;
}

/** The document and its worker live until `signal` ends them. */
export async function openPdfDocument(contentBase64: string, signal: AbortSignal): Promise<PDFDocumentProxy> {
  const renderer = await loadPdfRendererRuntime();
  // An abort during the load would come before the listener below exists, and the document would
  // never be destroyed.
  signal.throwIfAborted();
  // The page's security policy lets no WebAssembly run.
  const loading = renderer.getDocument({ data: base64ToBytes(contentBase64), useWasm: false });
  signal.addEventListener('abort', () => void loading.destroy());
  return loading.promise;
}

interface PageRequest {
  pageNumber: number;
  /** At 1 the page fills the container's width. */
  zoom: number;
  containerWidth: number;
}

export async function drawPdfPage(
  pdf: PDFDocumentProxy,
  canvas: HTMLCanvasElement,
  { pageNumber, zoom, containerWidth }: PageRequest,
  signal: AbortSignal,
): Promise<void> {
  const page = await pdf.getPage(pageNumber);
  // A superseded call must stop here, before it resizes a canvas that a newer call may be using.
  signal.throwIfAborted();
  const availableWidth = Math.max(MIN_AVAILABLE_WIDTH, containerWidth - 2 * PREVIEW_PADDING);
  const fitScale = availableWidth / page.getViewport({ scale: 1 }).width;
  // A container of 832 leaves 800, so a page 400 wide fits at 2; a zoom of 3 would make 6 and is
  // held at 4.
  const viewport = page.getViewport({ scale: clamp(fitScale * zoom, MIN_RENDER_SCALE, MAX_RENDER_SCALE) });
  const ratio = devicePixelRatio || 1;
  for (const side of ['width', 'height'] as const) {
    // The bitmap counts device pixels and the style CSS pixels. `viewport` stays in CSS pixels, so
    // the transform below enlarges the drawing by the same ratio.
    canvas[side] = Math.floor(viewport[side] * ratio);
    canvas.style[side] = `${Math.floor(viewport[side])}px`;
  }
  if (!canvas.getContext('2d')) throw new Error('Canvas rendering is unavailable.');
  const drawing = page.render({ canvas, viewport, transform: [ratio, 0, 0, ratio, 0, 0] });
  signal.addEventListener('abort', () => drawing.cancel());
  await drawing.promise;
}
