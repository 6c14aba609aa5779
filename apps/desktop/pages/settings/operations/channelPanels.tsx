import {
  ALERT_SEVERITIES,
  ALERT_TYPES,
  type AlertType,
  type PagingType,
} from '@tovrel/shared/settings/settings.ts';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import type { AppStore } from '../../stores/AppStore.ts';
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

const SEVERITY_LABELS = { info: 'info+', warning: 'warning+' };

interface ChannelLinesProps {
  fields: ReturnType<typeof fieldsOf<AlertChannelDraft>>;
  type: PagingType;
  types: readonly PagingType[];
  namePlaceholder: string;
  remove: ReactNode;
  /** Where the channel finds its address and its secret. */
  children: ReactNode;
}

function ChannelLines({
  fields: { text, choice, check },
  type,
  types,
  namePlaceholder,
  remove,
  children,
}: ChannelLinesProps) {
  return (
    <>
      <div className="draft-line">
        {text('id', 'id')}
        {text('name', namePlaceholder)}
        {choice('type', 'type', types)}
        {choice('minSeverity', 'least severity', ALERT_SEVERITIES, SEVERITY_LABELS)}
        {check('enabled', 'enabled')}
        {remove}
      </div>
      <div className="draft-line">{children}</div>
      {type === 'smtp' && (
        <>
          <div className="draft-line">
            {text('smtpHost', 'smtp host')}
            {text('smtpPort', 'port', { inputMode: 'numeric' })}
            {check('smtpSecure', 'TLS (465)')}
          </div>
          <div className="draft-line">
            {text('smtpUser', 'user (optional)')}
            {text('smtpFrom', 'from')}
          </div>
          <div className="draft-line">{text('smtpTo', 'to (comma separated)')}</div>
        </>
      )}
    </>
  );
}

function secretHint({ type, smtpUser }: AlertChannelDraft): string {
  if (type === 'smtp')
    return smtpUser ? 'vault key for the SMTP password' : 'optional (only if the server needs auth)';
  return type === 'telegram' ? 'vault key for the bot token' : 'vault key for the webhook URL';
}

const hasId = ({ id }: AlertChannelDraft) => id.trim() !== '';
/** A page finds its channel by the name. */
const canBePaged = (row: AlertChannelDraft) => hasId(row) && row.name.trim() !== '';

export const AlertsPanel = observer(function AlertsPanel({ store }: { store: AppStore }) {
  const block = useBlockDraft(
    store,
    ({ alerts }) => alerts.channels,
    (channels = [], saved?: { rows: AlertChannelDraft<AlertType>[] }) => ({
      rows: [...channels.map(toChannelDraft), ...(saved?.rows.filter((row) => !hasId(row)) ?? [])],
    }),
    ({ rows }, opened) => store.saveAlertChannels(rows.filter(hasId).map(fromChannelDraft), opened),
    ({ rows }) => rows.some(gapInChannel),
  );
  const description = (
    <>
      Route alerts to Slack, Teams, Email (SMTP), or Telegram. Each channel's secret is referenced by a{' '}
      <code>secretRef</code> — a key in the encrypted vault — never stored inline. Set the secret value via
      the agent (<code>manage_secret</code>) after unlocking the vault with{' '}
      <code>TOVREL_SECRETS_MASTER_KEY</code>. Channels apply immediately.
    </>
  );
  return (
    <BlockSection
      title={store.i18n.t.settings.alerts}
      description={description}
      limits={store.i18n.t.settings.limits.alerts}
      block={block}
    >
      <DraftRows
        rows={block.draft.rows}
        onChange={(rows) => block.change({ rows })}
        gapIn={block.hasGaps && gapInChannel}
        emptyText="No alert channels. Add one to route SRE alerts out of Tovrel."
        addLabel="Add channel"
        newRow={() => toChannelDraft({ id: newRowId('ch'), type: ALERT_TYPES[0] })}
      >
        {(fields, remove, row) => (
          <ChannelLines
            fields={fields}
            type={row.type}
            types={ALERT_TYPES}
            namePlaceholder="name"
            remove={remove}
          >
            {fields.text('secretRef', `secretRef — ${secretHint(row)}`)}
            {row.type === 'telegram' && fields.text('chatId', 'chat id')}
          </ChannelLines>
        )}
      </DraftRows>
    </BlockSection>
  );
});

export const OncallPanel = observer(function OncallPanel({ store }: { store: AppStore }) {
  const block = useBlockDraft(
    store,
    ({ oncall }) => oncall.pagingChannels,
    (channels = [], saved?: { rows: AlertChannelDraft[] }) => ({
      rows: [...channels.map(toChannelDraft), ...(saved?.rows.filter((row) => !canBePaged(row)) ?? [])],
    }),
    ({ rows }, opened) => store.saveOncallChannels(rows.filter(canBePaged).map(fromChannelDraft), opened),
    ({ rows }) => rows.some(gapInPagingChannel),
  );
  const description = (
    <>
      Paging channels used by escalation policies — a page targets a channel by its <code>name</code>. Secrets
      are referenced by <code>secretRef</code>(vault); webhook URLs may be inline. Channels apply immediately.
    </>
  );
  return (
    <BlockSection title={store.i18n.t.settings.oncall} description={description} block={block}>
      <DraftRows
        rows={block.draft.rows}
        onChange={(rows) => block.change({ rows })}
        gapIn={block.hasGaps && gapInPagingChannel}
        emptyText="No paging channels. Add one so escalation policies can page on-call."
        addLabel="Add paging channel"
        newRow={() => toChannelDraft<PagingType>({ id: newRowId('pg'), type: 'webhook' })}
      >
        {(fields, remove, { type }) => (
          <ChannelLines
            fields={fields}
            type={type}
            types={['webhook', ...ALERT_TYPES]}
            namePlaceholder="name (page target)"
            remove={remove}
          >
            {type === 'webhook' &&
              fields.text('webhookUrl', 'webhook URL (inline) — or leave blank + secretRef')}
            {fields.text('secretRef', type === 'webhook' ? 'secretRef (optional)' : 'secretRef (vault key)')}
            {type === 'telegram' && fields.text('chatId', 'chat id (default)')}
          </ChannelLines>
        )}
      </DraftRows>
    </BlockSection>
  );
});
