/*
 * Shows the open document in a panel: a header with refresh and save, the content, the editor's
 * questions and a status line. The fileEditor store owns the document and its mode, which decides
 * between TextEditor and Preview. The find state is created here, because the panel catches the
 * keys for it while TextEditor draws the bar and does the searching. Images other than SVG take a
 * further step through Bitmap, which needs an object URL.
 */
import { FileText, RefreshCw, Save } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import { PanelHeader } from '../layout/frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../layout/frame/PanelRendererProps.ts';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { StatusDot } from '../shell/kit/StatusDot.tsx';
import { StatusLine } from '../shell/kit/StatusLine.tsx';
import { TAKES_KEYS } from '../shell/kit/settleKeys.ts';
import { usePanelFind } from '../shell/usePanelFind.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { DiscardQuestion, ReplaceQuestion } from './EditorQuestions.tsx';
import { ImagePreview } from './preview/ImagePreview.tsx';
import { PdfPreview } from './preview/PdfPreview.tsx';
import { PreviewFailure } from './preview/PreviewFailure.tsx';
import { useObjectUrl } from './preview/useObjectUrl.ts';
import { TextEditor } from './TextEditor.tsx';
import './FileEditorPanel.css';

/** The window's one open file: a text to edit, or an image or PDF to look at. */
export const FileEditorPanel = observer(function FileEditorPanel(panel: PanelRendererProps) {
  const { store, panelId } = panel;
  const { fileEditor } = store;
  const { filePath, mode } = fileEditor;
  const { common, fileEditor: t } = store.i18n.t;
  const isText = mode === 'text';
  // Undefined when the file's terminal tab cannot be found; the header then leaves the machine
  // out.
  const machine = store.getTerminalTab(fileEditor.terminalId)?.title;

  const find = usePanelFind();
  // Has no dependency list, so it runs after each render. Leaving text mode with the find open
  // would otherwise keep it open with no bar to close it. Once closed, the condition is false, so
  // it does not loop.
  useEffect(() => {
    if (!isText && find.isOpen) find.close();
  });

  // Refresh is barred while a document loads or the store is busy, and when there is none; for
  // saving, the store's canSave decides alone.
  const actions = (
    <>
      {isText && fileEditor.dirty && (
        <span className="file-editor__unsaved">
          <StatusDot tone="warning" />
          {t.unsavedChanges}
        </span>
      )}
      <IconButton
        icon={RefreshCw}
        size="xs"
        label={common.refresh}
        disabled={!fileEditor.hasActiveDocument || mode === 'loading' || fileEditor.busy}
        onClick={() => void fileEditor.refresh()}
      />
      <IconButton
        icon={Save}
        size="xs"
        variant="primary"
        label={common.save}
        disabled={!fileEditor.canSave}
        onClick={() => void fileEditor.save()}
      />
    </>
  );
  // The key on TextEditor makes a new documentVersion mount a fresh editor; its line ending and
  // find position, settled at mount, would otherwise carry over from the text before. In the
  // status line, a disconnection comes before an error message, and that before the refusal of a
  // lossy save.
  return (
    <div
      role="none"
      className="file-editor"
      tabIndex={-1}
      {...TAKES_KEYS}
      onKeyDownCapture={isText ? find.onKeyDownCapture : undefined}
    >
      <PanelHeader {...panel} kind="fileEditor" actions={actions}>
        <span className="panel-header__title file-editor__title truncate">{t.title}</span>
        {filePath && (
          <span className="file-editor__path mono truncate" title={filePath}>
            {filePath}
          </span>
        )}
        {machine && (
          <span className="file-editor__machine truncate" title={machine}>
            {t.onMachine(machine)}
          </span>
        )}
      </PanelHeader>
      {isText ? (
        <TextEditor key={fileEditor.documentVersion} store={store} panelId={panelId} find={find} />
      ) : (
        <Preview store={store} />
      )}
      <ReplaceQuestion store={store} />
      <DiscardQuestion store={store} />
      <StatusLine
        error={
          fileEditor.disconnection ??
          fileEditor.errorMessage ??
          (fileEditor.lossy ? t.lossySaveRefused : null)
        }
        text={fileEditor.busy ? common.saving : fileEditor.statusMessage}
      />
    </div>
  );
});

const Preview = observer(function Preview({ store: { fileEditor, i18n } }: { store: AppStore }) {
  const t = i18n.t.fileEditor;
  const filePath = fileEditor.filePath ?? '';
  switch (fileEditor.mode) {
    case 'loading':
      return <EmptyState icon={FileText}>{t.loadingPreview}</EmptyState>;
    case 'error':
      // Uses || so that an empty message gets the fallback text too.
      return <PreviewFailure message={fileEditor.errorMessage || t.previewErrorFallback} />;
    case 'image': {
      const texts = { alt: filePath, errorMessage: t.previewErrorFallback };
      // Under an object URL a drawing, which may hold scripts, would have the origin of this page.
      if (fileEditor.mimeType === 'image/svg+xml')
        return <ImagePreview src={fileEditor.previewDataUrl} {...texts} />;
      return <Bitmap contentBase64={fileEditor.contentBase64} mimeType={fileEditor.mimeType} {...texts} />;
    }
    case 'pdf': {
      const labels = {
        loadingDocument: t.loadingPdf,
        renderingPage: t.renderingPdfPage,
        previousPage: t.previousPdfPage,
        nextPage: t.nextPdfPage,
        zoomIn: t.zoomIn,
        zoomOut: t.zoomOut,
        renderError: t.pdfRenderError,
        pageLabel: t.pdfPageLabel,
      };
      return <PdfPreview contentBase64={fileEditor.contentBase64} filePath={filePath} labels={labels} />;
    }
    default:
      return <EmptyState icon={FileText}>{t.emptyHint}</EmptyState>;
  }
});

/**
 * Separate from Preview because useObjectUrl is a hook and may not be called within one branch of
 * a switch.
 */
function Bitmap({
  contentBase64,
  mimeType,
  ...texts
}: Record<'contentBase64' | 'mimeType' | 'alt' | 'errorMessage', string>) {
  const src = useObjectUrl(contentBase64, mimeType);
  // null means that no URL could be made and shows the failure. Any other empty value falls
  // through to the last line, which draws no image.
  if (src === null) return <PreviewFailure message={texts.errorMessage} />;
  return src && <ImagePreview src={src} {...texts} />;
}
