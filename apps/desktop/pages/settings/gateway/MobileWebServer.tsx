/*
 * Switches the web server for phones on and off, sets its port and lists its addresses while it
 * runs. Running state, addresses and port come from the store; local state holds just the open
 * warning and the last start's failure. The port controls are disabled while the server runs, so a
 * change of port needs a stop first.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { ConfirmDialog } from '../../shell/kit/ConfirmDialog.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { optionsOf } from '../../shell/kit/Option.ts';
import { RadioGroup } from '../../shell/kit/RadioGroup.tsx';
import { Switch } from '../../shell/kit/Switch.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { PortInput } from './PortInput.tsx';

const log = logger('Settings');

/**
 * Stored as soon as "manual" is picked. The radio group derives its choice from the port being
 * null or not, so without a number to store it would stay on "auto".
 */
const FIRST_MANUAL_PORT = 17889;

/** The server of the pages for phones, which are of use only while the gateway can be reached from the network. */
export const MobileWebServer = observer(function MobileWebServer({ store, drafts }: SectionProps) {
  const { common, settings: t } = store.i18n.t;
  // The status may come without urls, hence the empty default that the length test and the map
  // rely on.
  const { running, isMissing, urls = [] } = store.mobileWebStatus;
  // Null stands for an automatic port; settings that are not loaded, or that have no mobileWeb
  // part, read the same.
  const port = store.settings?.gateway.mobileWeb?.port ?? null;
  const [showsWarning, setShowsWarning] = useState(false);
  // Takes whatever startMobileWeb resolves to: a text is shown as the failure, and null clears
  // that of an earlier attempt.
  const [startFailure, setStartFailure] = useState<string | null>(null);

  // Stopping is tested first, so it works whatever the gateway's access is. A start with access
  // 'disabled' or 'localhost' does not reach the store: it opens the warning, whose two buttons
  // both merely close it, and the switch stays off because it follows running. The stored access
  // counts, so a "custom" still waiting for its ranges is judged by the mode in force before it.
  const turn = async (on: boolean) => {
    const access = drafts.exposure.storedAccess;
    if (!on) await store.stopMobileWeb();
    else if (access === 'disabled' || access === 'localhost') setShowsWarning(true);
    else setStartFailure(await store.startMobileWeb());
  };

  return (
    <>
      <Divider>{t.mobileWebServer}</Divider>
      <Card>
        <FormRow
          label={t.mobileWebServer}
          help={t.tooltips.mobileWebServer}
          description={isMissing && t.mobileWebMissing}
        >
          <Switch checked={running} disabled={isMissing} onChange={turn} />
        </FormRow>
        <FormRow label={t.mobileWebPort}>
          <RadioGroup
            value={port === null ? 'auto' : 'manual'}
            options={optionsOf({ auto: t.mobileWebPortAuto, manual: t.mobileWebPortManual })}
            disabled={running || isMissing}
            onChange={(choice) => store.setMobileWebPort(choice === 'auto' ? null : FIRST_MANUAL_PORT)}
          />
          {port !== null && (
            <PortInput value={port} disabled={running || isMissing} onChange={store.setMobileWebPort} />
          )}
        </FormRow>
        {running && urls.length > 0 && (
          <FormRow stacked label={t.mobileWebAccessLinks}>
            <div className="access-links">
              {urls.map((url) => (
                <div key={url} className="access-links__link">
                  <code>{url}</code>
                  <Button
                    size="sm"
                    onClick={() => log.inBackground('Copying', navigator.clipboard.writeText(url))}
                  >
                    {t.mobileWebCopyLink}
                  </Button>
                </div>
              ))}
            </div>
          </FormRow>
        )}
        {startFailure && <Notice tone="danger">{startFailure}</Notice>}
      </Card>
      <ConfirmDialog
        open={showsWarning}
        title={t.mobileWebGatewayWarningTitle}
        message={t.mobileWebGatewayWarning}
        confirmText={common.ok}
        cancelText={common.cancel}
        onConfirm={() => setShowsWarning(false)}
        onCancel={() => setShowsWarning(false)}
      />
    </>
  );
});
