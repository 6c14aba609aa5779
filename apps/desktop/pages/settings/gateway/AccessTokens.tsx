/*
 * Joins a one-line form for a new token with the list of those issued. The form's state lives in
 * drafts.accessToken: typing goes to setName, and Enter or the button runs create, which trims the
 * name, reports an empty one as an error, and clears the field on success. The clear token then
 * lies in the form's createdAccessToken and is not rendered here. Deleting takes two steps, the
 * row's button and then a confirmation.
 */
import type { AccessTokenSummary } from '@tovrel/shared/gateway/accessTokens.ts';
import { KeyRound, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import { ListRow } from '../../shell/kit/ListRow.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { DeleteConfirmation } from '../DeleteConfirmation.tsx';
import { FileContent } from '../FileContent.tsx';
import { ListCard } from '../ListCard.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { showFailureOf } from '../showFailureOf.ts';

/** The line that makes a token, and the tokens that remote clients hold. */
export const AccessTokens = observer(function AccessTokens({ store, drafts }: SectionProps) {
  const { common, settings: t } = store.i18n.t;
  // The button gets form.create without a wrapper, so that method must be bound to its form: it
  // reads its name and store through this.
  const form = drafts.accessToken;
  // The token whose deletion awaits an answer, or null when no dialog is open. The whole summary
  // is kept because the question needs its name and the deletion its id.
  const [doomed, setDoomed] = useState<AccessTokenSummary | null>(null);
  return (
    <>
      <div className="token-form">
        <Input
          aria-label={t.accessTokenNamePlaceholder}
          placeholder={t.accessTokenNamePlaceholder}
          value={form.name}
          invalid={form.error !== ''}
          disabled={form.isBusy}
          onChange={(event) => form.setName(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && form.create()}
        />
        <Button variant="primary" className="settings-submit" loading={form.isBusy} onClick={form.create}>
          <span className={form.isBusy ? 'visually-hidden' : undefined}>{common.create}</span>
        </Button>
      </div>
      {form.error && <Notice tone="danger">{form.error}</Notice>}
      <Divider>{t.accessTokenIssuedList}</Divider>
      <FileContent store={store} file="accessTokens">
        <ListCard empty={t.noAccessTokens}>
          {store.accessTokens.map((token) => (
            <ListRow
              key={token.id}
              icon={KeyRound}
              label={token.name}
              detail={new Date(token.createdAt).toLocaleString()}
              trailing={<IconButton icon={Trash2} label={common.delete} onClick={() => setDoomed(token)} />}
            />
          ))}
        </ListCard>
      </FileContent>
      {doomed && (
        <DeleteConfirmation
          store={store}
          message={t.confirmDeleteAccessToken(doomed.name)}
          onDelete={() => showFailureOf(store.deleteAccessToken(doomed.id))}
          onClose={() => setDoomed(null)}
        />
      )}
    </>
  );
});
