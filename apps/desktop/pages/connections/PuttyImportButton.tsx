/*
 * Shows an icon button that stands in for a hidden file input: a click opens the browser's file
 * chooser, and the file picked there goes to `importPuttyFile`, which tells the outcome in a
 * toast.
 */
import { Upload } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type ChangeEvent, useRef } from 'react';
import { IconButton } from '../shell/kit/IconButton.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import { importPuttyFile, PUTTY_FILE_TYPES } from './importPuttyFile.ts';

export const PuttyImportButton = observer(function PuttyImportButton({ store }: { store: AppStore }) {
  const chooser = useRef<HTMLInputElement>(null);
  const texts = store.i18n.t.connections.putty;

  async function handlePuttyFile({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0];
    // The input is cleared only once this has settled, which relies on `importPuttyFile` never
    // rejecting.
    if (file) await importPuttyFile(store, file, texts.nothingNewInFile);
    // Or the same file, chosen again, would be no change.
    target.value = '';
  }

  return (
    <>
      <input ref={chooser} hidden type="file" accept={PUTTY_FILE_TYPES} onChange={handlePuttyFile} />
      <IconButton icon={Upload} label={texts.import} onClick={() => chooser.current?.click()} />
    </>
  );
});
