import { CLOUD_PROVIDERS } from '@tovrel/shared/settings/settings.ts';
import { observer } from 'mobx-react-lite';
import type { AppStore } from '../../stores/AppStore.ts';
import { BlockSection, DraftRows } from './blockForm.tsx';
import {
  type CloudAccountDraft,
  fromAccountDrafts,
  gapInAccount,
  newRowId,
  toAccountDraft,
} from './drafts.ts';
import { useBlockDraft } from './useBlockDraft.ts';

const TABLE = {
  heads: ['Provider', 'Name', 'Account / Project / Subscription', 'Region', 'secretRef', 'On'],
  columns: '84px 3fr 6fr 5fr 3fr 20px',
};
const ACCOUNT_PLACEHOLDERS = {
  aws: 'account id (123456789012)',
  gcp: 'project id',
  azure: 'subscription id',
};

export const CloudPanel = observer(function CloudPanel({ store }: { store: AppStore }) {
  const block = useBlockDraft(
    store,
    ({ cloud }) => cloud.accounts,
    (accounts = [], saved?: { rows: CloudAccountDraft[] }) => ({
      rows: [...accounts.map(toAccountDraft), ...(saved?.rows.filter(gapInAccount) ?? [])],
    }),
    ({ rows }, opened) => store.saveCloudAccounts(fromAccountDrafts(rows), opened),
    ({ rows }) => rows.some(gapInAccount),
  );
  const description = (
    <>
      Accounts synced into the cloud inventory (aws / gcp / azure). Credentials are referenced by{' '}
      <code>secretRef</code> — a vault key holding a <code>KEY=VAL</code> env blob or named profile — never
      inline. With no accounts, the ambient provider CLI credentials are used. Applies immediately.
    </>
  );
  return (
    <BlockSection title={store.i18n.t.settings.cloud} description={description} block={block}>
      <DraftRows
        rows={block.draft.rows}
        onChange={(rows) => block.change({ rows })}
        gapIn={block.hasGaps && gapInAccount}
        table={TABLE}
        emptyText="No cloud accounts. Using ambient CLI credentials. Add one to inventory a specific account."
        addLabel="Add account"
        newRow={() => toAccountDraft({ id: newRowId('acct') })}
      >
        {({ text, choice, check }, remove, { provider }) => (
          <>
            {choice('provider', 'Provider', CLOUD_PROVIDERS)}
            {text('name', 'alias', { label: 'Name' })}
            {text('accountId', ACCOUNT_PLACEHOLDERS[provider], { label: 'Account' })}
            {text('region', 'region (optional)', { label: 'Region' })}
            {text('secretRef', 'vault key', { label: 'secretRef' })}
            {check('enabled', 'On')}
            {remove}
          </>
        )}
      </DraftRows>
    </BlockSection>
  );
});
