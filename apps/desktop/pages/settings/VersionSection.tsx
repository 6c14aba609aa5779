/*
 * Shows what the store knows of the app's version and lets the user start a check. Everything is
 * read from store.versionInfo, which may be missing, and the component keeps no state of its own.
 * The button calls checkVersion and shows as loading while versionCheckInProgress is set; the rows
 * change when the store's info does.
 */
import { observer } from 'mobx-react-lite';
import { Button } from '../shell/kit/Button.tsx';
import { Card } from '../shell/kit/Card.tsx';
import { FormRow } from '../shell/kit/FormRow.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import { Section } from '../shell/kit/Section.tsx';
import type { SectionProps } from './SectionProps.ts';
import { showFailureOf } from './showFailureOf.ts';
import './VersionSection.css';

/** The running version, and what the last check for a newer one found. */
export const VersionSection = observer(function VersionSection({ store }: SectionProps) {
  const t = store.i18n.t.settings;
  const { versionInfo: info, versionCheckInProgress: isChecking } = store;
  // Without info, or with a checkedAt of 0, this is '' and its row shows '-'. Unguarded, 0 would
  // print as a date at the start of 1970.
  const formattedCheckedAt = info && info.checkedAt > 0 ? new Date(info.checkedAt).toLocaleString() : '';
  // An available update outranks a warning: info with both reads as an update here, while its
  // warning still appears in the notice under the card.
  const status =
    info?.status === 'update-available'
      ? { text: t.updateAvailable, tone: 'accent' }
      : info?.warning
        ? { text: t.versionCheckFailed, tone: 'warning' }
        : { text: t.upToDate, tone: 'success' };

  // The || makes '' show as '-' just as undefined does.
  const row = (label: string, value: string | undefined, tone?: string) => (
    <FormRow label={label}>
      <span className="version-value selectable" data-tone={tone}>
        {value || '-'}
      </span>
    </FormRow>
  );

  return (
    <Section
      title={t.version}
      actions={
        <Button size="sm" loading={isChecking} onClick={() => store.checkVersion()}>
          {isChecking ? `${t.checkingVersion}...` : t.checkVersion}
        </Button>
      }
    >
      <Card>
        {row(t.currentVersion, info?.currentVersion)}
        {row(t.latestVersion, info?.latestVersion)}
        {row(t.versionStatus, status.text, status.tone)}
        {row(t.lastCheckedAt, formattedCheckedAt)}
        {row(t.versionSource, info?.sourceUrl)}
        {info?.downloadUrl ? (
          <FormRow label={t.downloadPage}>
            <Button
              variant="link"
              className="version-link"
              title={info.downloadUrl}
              onClick={() => showFailureOf(store.openVersionDownload())}
            >
              <span className="truncate">{info.downloadUrl}</span>
            </Button>
          </FormRow>
        ) : (
          row(t.downloadPage, undefined)
        )}
      </Card>
      {info?.warning && (
        <Notice boxed tone="warning">
          {t.versionNetworkWarning(info.warning)}
        </Notice>
      )}
      <Notice boxed title={t.versionCheckNoteTitle}>
        {t.versionCheckNote}
      </Notice>
    </Section>
  );
});
