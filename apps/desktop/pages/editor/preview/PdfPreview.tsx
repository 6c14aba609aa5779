import { PDF_IS_GUARDED } from '@tovrel/shared/desktop/wire.ts';
import { FileText } from 'lucide-react';
import { useEffect, useState } from 'react';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { PdfCanvas, type PdfPreviewProps } from './PdfCanvas.tsx';
import { useObjectUrl } from './useObjectUrl.ts';
import './preview.css';

const NATIVE_PDF_VIEWER_OPEN_PARAMETERS = 'pagemode=none&navpanes=0';
/** For a viewer that is built in another way, and tells nothing. */
const GUARD_WAIT_MS = 3000;
/** "%PDF-" in Base64. */
const PDF_MARK = 'JVBERi';

/**
 * A PDF in the browser's own viewer, or drawn by us. A browser without a viewer would offer the file as a download,
 * and a frame does not report that its file is no PDF.
 */
export function PdfPreview(props: PdfPreviewProps) {
  const isForViewer = navigator.pdfViewerEnabled && props.contentBase64.startsWith(PDF_MARK);
  return isForViewer ? <NativePdf {...props} /> : <PdfCanvas {...props} />;
}

function NativePdf(props: PdfPreviewProps) {
  const objectUrl = useObjectUrl(props.contentBase64, 'application/pdf');
  const [failedUrl, setFailedUrl] = useState<string | null>(null);
  const [guardedUrl, setGuardedUrl] = useState<string | null>(null);
  useEffect(() => {
    const onMessage = ({ data }: MessageEvent) => data === PDF_IS_GUARDED && setGuardedUrl(objectUrl);
    addEventListener('message', onMessage);
    return () => removeEventListener('message', onMessage);
  }, [objectUrl]);
  if (objectUrl === null || objectUrl === failedUrl) return <PdfCanvas {...props} />;
  if (!objectUrl) return <EmptyState icon={FileText}>{props.labels.loadingDocument}</EmptyState>;
  return (
    <iframe
      className="pdf-frame"
      title={props.filePath}
      src={buildNativePdfViewerUrl(objectUrl)}
      // The browser acts by itself on a key that comes before there is a document to take it, and may close the window.
      inert={guardedUrl !== objectUrl}
      onLoad={() => setTimeout(setGuardedUrl, GUARD_WAIT_MS, objectUrl)}
      onError={() => setFailedUrl(objectUrl)}
    />
  );
}

function buildNativePdfViewerUrl(objectUrl: string): string {
  return `${objectUrl}#${NATIVE_PDF_VIEWER_OPEN_PARAMETERS}`;
}
