/*
 * Presents a freshly made token with a button that copies it and one that closes the dialog. The
 * token arrives as a prop and is not kept here; the local state holds just the result of the last
 * copy, which picks the button's icon and the notice below the text.
 */
import { Check, Copy } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { CodeBlock } from '../../shell/kit/CodeBlock.tsx';
import { Dialog } from '../../shell/kit/Dialog.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import type { AppStore } from '../../stores/AppStore.ts';

interface RevealProps {
  store: AppStore;
  token: string;
  onClose(): void;
}

/** Shows a new token for the only time, so that no click or key beside its button can lose it. */
export const AccessTokenRevealDialog = observer(function AccessTokenRevealDialog(props: RevealProps) {
  const { store, token, onClose } = props;
  const { common, settings: t } = store.i18n.t;
  // Undefined until a copy has settled, so neither notice shows at first.
  const [outcome, setOutcome] = useState<'copied' | 'failed'>();
  // Handles refusal as well, so a denied clipboard gives a notice instead of an unhandled
  // rejection, and the token stays on view to be copied by hand.
  const copy = () =>
    navigator.clipboard.writeText(token).then(
      () => setOutcome('copied'),
      () => setOutcome('failed'),
    );

  return (
    <Dialog
      title={t.accessTokenCreatedTitle}
      footer={
        <>
          <Button onClick={onClose}>{common.close}</Button>
          <Button variant="primary" icon={outcome === 'copied' ? Check : Copy} onClick={copy}>
            {t.copyAccessToken}
          </Button>
        </>
      }
    >
      <CodeBlock>{token}</CodeBlock>
      <p className="kit-dialog__message">{t.accessTokenCreatedHint}</p>
      {outcome === 'copied' && <Notice tone="success">{t.accessTokenCopied}</Notice>}
      {outcome === 'failed' && <Notice tone="danger">{t.accessTokenCopyFailed}</Notice>}
    </Dialog>
  );
});
