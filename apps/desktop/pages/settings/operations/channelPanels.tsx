/*
 * Two panels edit lists of channels, one for alerts and one for paging. Each gives `useBlockDraft`
 * the functions that pick the stored channels, turn them into rows, save the rows and look for
 * gaps. `ChannelLines` draws what both have in common, and each panel adds its own fields for
 * address and secret. A row that is too incomplete to be stored is left out of the save, but
 * joined again to the rebuilt rows, so what was typed is not lost.
 */
import {
  ALERT_SEVERITIES,
  ALERT_TYPES,
  type AlertType,
  type PagingType,
} from '@tovrel/shared/settings/settings.ts';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import type { SectionProps } from '../SectionProps.ts';
import { BlockSection, DraftRows, type fieldsOf } from './blockForm.tsx';
import {
  type AlertChannelDraft,
  fromChannelDraft,
  gapInChannel,
  gapInPagingChannel,
  newRowId,
  toChannelDraft,
} from './drafts.ts';
import { useBlockDraft } from './useBlockDraft.ts';
import { withCode } from './withCode.tsx';

/**
 * The plus stands for "and above", as the value is a minimum. A severity missing here is shown by
 * its own name.
 */
const SEVERITY_LABELS = { info: 'info+', warning: 'warning+' };

interface ChannelLinesProps {
  fields: ReturnType<typeof fieldsOf<AlertChannelDraft>>;
  /**
   * Passed on its own because `fields` only makes controls and does not let the row be read.
   */
  type: PagingType;
  types: readonly PagingType[];
  namePlaceholder: string;
  remove: ReactNode;
  /** Where the channel finds its address and its secret. */
  children: ReactNode;
}

/**
 * Another type hides the smtp lines but leaves their values in the row, so switching back before a
 * save shows them again.
 */
function ChannelLines({
  fields: { text, choice, check },
  type,
  types,
  namePlaceholder,
  remove,
  children,
}: ChannelLinesProps) {
  const texts = useTexts().operations;
  const { channels } = texts;
  return (
    <>
      <div className="draft-line">
        {text('id', 'id')}
        {text('name', namePlaceholder)}
        {choice('type', channels.type, types)}
        {choice('minSeverity', channels.severity, ALERT_SEVERITIES, SEVERITY_LABELS)}
        {check('enabled', texts.enabled)}
        {remove}
      </div>
      <div className="draft-line">{children}</div>
      {type === 'smtp' && (
        <>
          <div className="draft-line">
            {text('smtpHost', channels.smtpHost)}
            {text('smtpPort', channels.port, { inputMode: 'numeric' })}
            {check('smtpSecure', 'TLS (465)')}
          </div>
          <div className="draft-line">
            {text('smtpUser', channels.user)}
            {text('smtpFrom', channels.from)}
          </div>
          <div className="draft-line">{text('smtpTo', channels.to)}</div>
        </>
      )}
    </>
  );
}

/**
 * The hint for the secret field. Only smtp depends on a second field, as a server used without a
 * user has a text of its own; types other than smtp and telegram share the webhook text.
 */
function secretHint(
  { type, smtpUser }: AlertChannelDraft,
  { secretFor }: TranslationTable['operations']['channels'],
): string {
  if (type === 'smtp') return smtpUser ? secretFor.smtp : secretFor.openSmtp;
  return type === 'telegram' ? secretFor.telegram : secretFor.webhook;
}

/**
 * Decides both which alert rows are saved and, negated, which are carried over, so a row is never
 * both stored and appended.
 */
const hasId = ({ id }: AlertChannelDraft) => id.trim() !== '';
/** A page finds its channel by the name. */
const canBePaged = (row: AlertChannelDraft) => hasId(row) && row.name.trim() !== '';

/**
 * With the ids "a" and "" in the draft, only "a" is saved; the rebuilt draft holds the stored "a"
 * first and then the row without an id. Having an id is less than having no gap: an smtp row
 * without a host is marked, yet saved.
 */
export const AlertsPanel = observer(function AlertsPanel(section: SectionProps) {
  const { store } = section;
  const block = useBlockDraft(
    section,
    'alerts',
    ({ alerts }) => alerts.channels,
    (channels = [], saved?: { rows: AlertChannelDraft<AlertType>[] }) => ({
      rows: [...channels.map(toChannelDraft), ...(saved?.rows.filter((row) => !hasId(row)) ?? [])],
    }),
    ({ rows }, opened) => store.saveAlertChannels(rows.filter(hasId).map(fromChannelDraft), opened),
    ({ rows }) => rows.some(gapInChannel),
  );
  const { channels } = store.i18n.t.operations;
  // `gapIn` is false until the block reports gaps, so no field is marked before that.
  return (
    <BlockSection
      title={store.i18n.t.settings.alerts}
      description={withCode(channels.alerts)}
      limits={store.i18n.t.settings.limits.alerts}
      block={block}
    >
      <DraftRows
        rows={block.draft.rows}
        onChange={(rows) => block.change({ rows })}
        gapIn={block.hasGaps && gapInChannel}
        emptyText={channels.noAlerts}
        addLabel={channels.addAlert}
        newRow={() => toChannelDraft({ id: newRowId('ch'), type: ALERT_TYPES[0] })}
      >
        {(fields, remove, row) => (
          <ChannelLines
            fields={fields}
            type={row.type}
            types={ALERT_TYPES}
            namePlaceholder={channels.name}
            remove={remove}
          >
            {fields.text('secretRef', secretHint(row, channels))}
            {row.type === 'telegram' && fields.text('chatId', channels.chatId)}
          </ChannelLines>
        )}
      </DraftRows>
    </BlockSection>
  );
});

/**
 * Works like the alerts panel with a stricter test, as a row needs a name besides its id. The
 * filter has to come before `fromChannelDraft`, which would fill a blank name with the id: a row
 * with the id "pg-1" and no name stays in the draft and is not stored.
 */
export const OncallPanel = observer(function OncallPanel(section: SectionProps) {
  const { store } = section;
  const block = useBlockDraft(
    section,
    'oncall',
    ({ oncall }) => oncall.pagingChannels,
    (channels = [], saved?: { rows: AlertChannelDraft[] }) => ({
      rows: [...channels.map(toChannelDraft), ...(saved?.rows.filter((row) => !canBePaged(row)) ?? [])],
    }),
    ({ rows }, opened) => store.saveOncallChannels(rows.filter(canBePaged).map(fromChannelDraft), opened),
    ({ rows }) => rows.some(gapInPagingChannel),
  );
  const { channels } = store.i18n.t.operations;
  // The type argument of `toChannelDraft` keeps the new row open to the other types; from
  // 'webhook' alone it would be inferred as a webhook for good. The address field is for webhooks
  // only, where the secret is labelled as optional.
  return (
    <BlockSection title={store.i18n.t.settings.oncall} description={withCode(channels.oncall)} block={block}>
      <DraftRows
        rows={block.draft.rows}
        onChange={(rows) => block.change({ rows })}
        gapIn={block.hasGaps && gapInPagingChannel}
        emptyText={channels.noPaging}
        addLabel={channels.addPaging}
        newRow={() => toChannelDraft<PagingType>({ id: newRowId('pg'), type: 'webhook' })}
      >
        {(fields, remove, { type }) => (
          <ChannelLines
            fields={fields}
            type={type}
            types={['webhook', ...ALERT_TYPES]}
            namePlaceholder={channels.pageTarget}
            remove={remove}
          >
            {type === 'webhook' && fields.text('webhookUrl', channels.webhookUrl)}
            {fields.text('secretRef', type === 'webhook' ? channels.optionalSecret : channels.vaultSecret)}
            {type === 'telegram' && fields.text('chatId', channels.defaultChatId)}
          </ChannelLines>
        )}
      </DraftRows>
    </BlockSection>
  );
});
