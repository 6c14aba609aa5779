/*
 * Edits the list of cloud accounts as a table of draft rows. `useBlockDraft` is given the
 * functions that read the accounts, turn them into rows, save the rows and detect gaps; the table
 * changes the draft, and `BlockSection` receives the whole block.
 */
import { CLOUD_PROVIDERS } from '@tovrel/shared/settings/settings.ts';
import { observer } from 'mobx-react-lite';
import type { SectionProps } from '../SectionProps.ts';
import { BlockSection, DraftRows } from './blockForm.tsx';
import {
  type CloudAccountDraft,
  fromAccountDrafts,
  gapInAccount,
  newRowId,
  toAccountDraft,
} from './drafts.ts';
import { useBlockDraft } from './useBlockDraft.ts';
import { withCode } from './withCode.tsx';

/**
 * One width for each entry of `heads`, in the same order as the fields in a row; a new column has
 * to be added in all three places.
 */
const COLUMNS = '84px 3fr 6fr 5fr 3fr 20px';

export const CloudPanel = observer(function CloudPanel(section: SectionProps) {
  const { store } = section;
  // Rows with gaps in the saved draft are added after the stored accounts, so that rebuilding the
  // rows does not lose them: two stored accounts and one such row give three rows. Without stored
  // accounts the list starts empty.
  const block = useBlockDraft(
    section,
    'cloud',
    ({ cloud }) => cloud.accounts,
    (accounts = [], saved?: { rows: CloudAccountDraft[] }) => ({
      rows: [...accounts.map(toAccountDraft), ...(saved?.rows.filter(gapInAccount) ?? [])],
    }),
    ({ rows }, opened) => store.saveCloudAccounts(fromAccountDrafts(rows), opened),
    ({ rows }) => rows.some(gapInAccount),
  );
  const { cloud: texts, name, on } = store.i18n.t.operations;
  const heads = [texts.provider, name, texts.accountHead, texts.region, 'secretRef', on];
  return (
    <BlockSection title={store.i18n.t.settings.cloud} description={withCode(texts.description)} block={block}>
      <DraftRows
        rows={block.draft.rows}
        onChange={(rows) => block.change({ rows })}
        gapIn={block.hasGaps && gapInAccount}
        table={{ heads, columns: COLUMNS }}
        emptyText={texts.empty}
        addLabel={texts.add}
        newRow={() => toAccountDraft({ id: newRowId('acct') })}
      >
        {({ text, choice, check }, remove, { provider }) => (
          <>
            {choice('provider', texts.provider, CLOUD_PROVIDERS)}
            {text('name', texts.alias, { label: name })}
            {text('accountId', texts.accounts[provider], { label: texts.account })}
            {text('region', texts.regionHint, { label: texts.region })}
            {text('secretRef', texts.vaultKey, { label: 'secretRef' })}
            {check('enabled', on)}
            {remove}
          </>
        )}
      </DraftRows>
    </BlockSection>
  );
});
