import { FileText } from 'lucide-react';
import { useEffect, useState } from 'react';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { PdfCanvas, type PdfPreviewProps } from './PdfCanvas.tsx';
import { base64ToBytes } from './pdfRenderer.ts';
import './preview.css';

const NATIVE_PDF_VIEWER_OPEN_PARAMETERS = 'pagemode=none&navpanes=0';
/** Readers look this far for the mark that a PDF begins with. */
const HEADER_BYTES = 1024;

/** A PDF in the browser's own viewer, or drawn by us where that cannot show it. */
export function PdfPreview(props: PdfPreviewProps) {
  const { contentBase64, filePath, labels } = props;
  /** Null where the browser's viewer is not used. */
  const [nativePdfUrl, setNativePdfUrl] = useState<string | null>('');
  useEffect(() => {
    const objectUrl = createNativePdfUrl(contentBase64);
    setNativePdfUrl(objectUrl && buildNativePdfViewerUrl(objectUrl));
    if (objectUrl) return () => URL.revokeObjectURL(objectUrl);
  }, [contentBase64]);

  if (nativePdfUrl === null) return <PdfCanvas {...props} />;
  if (!nativePdfUrl) return <EmptyState icon={FileText}>{labels.loadingDocument}</EmptyState>;
  return (
    <iframe className="pdf-frame" title={filePath} src={nativePdfUrl} onError={() => setNativePdfUrl(null)} />
  );
}

function buildNativePdfViewerUrl(objectUrl: string): string {
  return `${objectUrl}#${NATIVE_PDF_VIEWER_OPEN_PARAMETERS}`;
}

/** A browser without a viewer would offer the file as a download, and a frame reports no failure of a broken one. */
function createNativePdfUrl(contentBase64: string): string | null {
  if (!navigator.pdfViewerEnabled) return null;
  try {
    const bytes = base64ToBytes(contentBase64);
    const isPdf = String.fromCharCode(...bytes.subarray(0, HEADER_BYTES)).includes('%PDF-');
    return isPdf ? URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' })) : null;
  } catch {
    // Our own renderer meets the same trouble, and says what it is.
    return null;
  }
}
