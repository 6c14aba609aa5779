import type { EditedFileName } from '@tovrel/shared/settings/inForce.ts';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import { Notice } from '../shell/kit/Notice.tsx';
import type { AppStore } from '../stores/AppStore.ts';

interface FileContentProps {
  store: AppStore;
  file: EditedFileName;
  children?: ReactNode;
}

/** What an edited file holds. While the host cannot read it, this says so and shows only what is still in force. */
export const FileContent = observer(function FileContent({ store, file, children }: FileContentProps) {
  const unreadable = store.unreadableFiles[file];
  return (
    <>
      {unreadable && (
        <Notice boxed tone="danger">
          {store.describeUnreadableFile(file)}
        </Notice>
      )}
      {(!unreadable || unreadable.keepsFormer) && children}
    </>
  );
});
