/*
 * Offers the download page when the store wants the dialog shown and the version information names
 * a different version. Either button closes the dialog through the store.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { observer } from 'mobx-react-lite';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import type { AppStore } from '../stores/AppStore.ts';

const log = logger('App');

/** Tells of a published version that is not the running one. */
export const VersionDialog = observer(function VersionDialog({ store }: { store: AppStore }) {
  const { versionInfo: info, showVersionUpdateDialog, closeVersionUpdateDialog } = store;
  // The versions are compared as plain text, so an older published version opens the dialog too;
  // the status then chooses the wording.
  if (!showVersionUpdateDialog || !info?.latestVersion || info.latestVersion === info.currentVersion)
    return null;
  const { common, settings } = store.i18n.t;
  const describe =
    info.status === 'update-available' ? settings.versionUpdateMessage : settings.versionDifferentMessage;
  return (
    <ConfirmDialog
      open
      unasked
      title={settings.versionUpdateTitle}
      message={`${describe(info.currentVersion || '-', info.latestVersion)}\n\n${settings.versionCheckNote}`}
      confirmText={settings.goToDownload}
      cancelText={common.close}
      onConfirm={() => {
        // The opening is not awaited: the dialog closes at once, even if the page later fails to
        // open.
        log.inBackground('Opening the download page', store.openVersionDownload());
        closeVersionUpdateDialog();
      }}
      onCancel={closeVersionUpdateDialog}
    />
  );
});
