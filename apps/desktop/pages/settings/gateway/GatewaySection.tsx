/*
 * Lays out the gateway's settings: who may connect, on which port and from which address ranges,
 * followed by the web server for phones and the access tokens. Access and ranges pass through
 * drafts.exposure, which holds what is typed until it can be applied, while the port goes straight
 * to the store. GatewayProblem sits among the rows, so a mismatch shows next to the settings it
 * concerns.
 */
import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settings/settingsDefaults.ts';
import { observer } from 'mobx-react-lite';
import { Card } from '../../shell/kit/Card.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { optionsOf } from '../../shell/kit/Option.ts';
import { Section } from '../../shell/kit/Section.tsx';
import { Select } from '../../shell/kit/Select.tsx';
import { TextArea } from '../../shell/kit/TextArea.tsx';
import { ReloadButton } from '../ReloadButton.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { AccessTokens } from './AccessTokens.tsx';
import { GatewayProblem } from './GatewayProblem.tsx';
import { MobileWebServer } from './MobileWebServer.tsx';
import { PortInput } from './PortInput.tsx';
import './gateway.css';

/** Who may reach this installation from outside its windows. */
export const GatewaySection = observer(function GatewaySection({ store, drafts }: SectionProps) {
  const { common, settings: t } = store.i18n.t;
  // Choosing "custom" with no stored ranges saves nothing yet. From 'localhost', for instance,
  // chooseAccess sets awaitsRanges, the select stays on 'localhost', and the text area opens with
  // the focus and a description naming both modes. Leaving the field runs applyRanges, which then
  // hands the typed text to setWsGatewayCustomCidrs; with "custom" already in force it goes to
  // setWsGatewayCidrs. Leaving without typing sends nothing and ends the wait.
  const { exposure } = drafts;
  // The invalid mark and the danger notice speak of stored ranges: unreadableRanges is empty from
  // the first edit until the text is applied, so half-typed lines raise no error.
  return (
    <Section
      title={t.accessTokens}
      help={t.tooltips.accessTokens}
      actions={
        <ReloadButton
          label={common.refresh}
          reload={() => store.rereadFile('accessTokens', store.loadAccessTokens)}
        />
      }
    >
      <Card>
        <FormRow label={t.wsGatewayAccess} help={t.tooltips.wsGatewayAccess}>
          <Select
            value={exposure.storedAccess}
            options={optionsOf(t.wsGatewayAccessModes)}
            onChange={exposure.chooseAccess}
          />
        </FormRow>
        <FormRow label={t.wsGatewayPort} help={t.tooltips.wsGatewayPort}>
          <PortInput
            value={store.settings?.gateway.ws.port ?? DEFAULT_GATEWAY_PORT}
            onChange={store.setWsGatewayPort}
          />
        </FormRow>
        <GatewayProblem store={store} />
        {exposure.showsRanges && (
          <FormRow
            stacked
            label={t.wsGatewayCidrs}
            help={t.tooltips.wsGatewayCidrs}
            description={
              exposure.awaitsRanges &&
              t.customAwaitsRanges(
                t.wsGatewayAccessModes.custom,
                t.wsGatewayAccessModes[exposure.storedAccess],
              )
            }
          >
            <TextArea
              mono
              autoFocus={exposure.awaitsRanges}
              placeholder={'192.168.1.0/24\n10.0.0.0/8'}
              value={exposure.ranges}
              invalid={exposure.unreadableRanges.length > 0}
              onChange={(event) => exposure.editRanges(event.target.value)}
              // Who goes to another window to look a range up has not left the field.
              onBlur={({ target }) => document.activeElement !== target && exposure.applyRanges()}
            />
          </FormRow>
        )}
        {exposure.showsRanges && exposure.unreadableRanges.length > 0 && (
          <Notice tone="danger">{t.unreadableRanges(exposure.unreadableRanges.join(', '))}</Notice>
        )}
      </Card>
      <MobileWebServer store={store} drafts={drafts} />
      <AccessTokens store={store} drafts={drafts} />
    </Section>
  );
});
