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

/** Shows a new token for the only time. */
export const AccessTokenRevealDialog = observer(function AccessTokenRevealDialog(props: RevealProps) {
  const { store, token, onClose } = props;
  const { common, settings: t } = store.i18n.t;
  const [copyFailed, setCopyFailed] = useState(false);
  const copy = () =>
    navigator.clipboard.writeText(token).then(
      () => setCopyFailed(false),
      () => setCopyFailed(true),
    );

  return (
    <Dialog
      title={t.accessTokenCreatedTitle}
      closeLabel={common.close}
      onClose={onClose}
      onBackdropClick={onClose}
      footer={
        <>
          <Button onClick={onClose}>{common.close}</Button>
          <Button variant="primary" onClick={copy}>
            {t.copyAccessToken}
          </Button>
        </>
      }
    >
      <CodeBlock>{token}</CodeBlock>
      <p className="kit-dialog__message">{t.accessTokenCreatedHint}</p>
      {copyFailed && <Notice tone="danger">{t.accessTokenCopyFailed}</Notice>}
    </Dialog>
  );
});
