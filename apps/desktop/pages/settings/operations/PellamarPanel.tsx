/*
 * Edits the server address, the name of the secret and the on-off switch of one settings block.
 * The fields write to a draft from `useBlockDraft`, and the store receives it when the block is
 * saved.
 */
import { observer } from 'mobx-react-lite';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { BlockSection, fieldsOf } from './blockForm.tsx';
import { limitOfPlugin } from './limitOfPlugin.ts';
import { useBlockDraft } from './useBlockDraft.ts';
import { withCode } from './withCode.tsx';

/**
 * Handed to the address field and not put into the draft, so a field left empty is saved as an
 * empty string and not as this address.
 */
const DEFAULT_SERVER = 'http://localhost:6767';

export const PellamarPanel = observer(function PellamarPanel(section: SectionProps) {
  const { store } = section;
  // The defaults come first and stored values override them, so a block never saved starts empty
  // but enabled. Both texts are trimmed on saving, not while typing. No gap check is passed, so
  // empty fields are not reported as gaps.
  const block = useBlockDraft(
    section,
    'pellamar',
    ({ pellamar }) => pellamar,
    (stored) => ({ serverUrl: '', authSecretRef: '', enabled: true, ...stored }),
    ({ serverUrl, authSecretRef, enabled }, opened) =>
      store.savePellamarSettings(
        { serverUrl: serverUrl.trim(), authSecretRef: authSecretRef.trim(), enabled },
        opened,
      ),
  );
  // Builds the field functions for a single record, where the panels with tables get theirs for
  // each row.
  const { text, check } = fieldsOf(block.draft, block.change);
  const { pellamar: texts, enabled } = store.i18n.t.operations;
  return (
    <BlockSection
      title={store.i18n.t.settings.pellamar}
      description={withCode(texts.description)}
      limits={limitOfPlugin(store, 'pellamar')}
      block={block}
    >
      <Divider>{texts.bridge}</Divider>
      <Card padded>
        <div className="draft-line">
          {text('serverUrl', DEFAULT_SERVER, { label: texts.serverUrl })}
          {check('enabled', enabled)}
        </div>
        <div className="draft-line">{text('authSecretRef', texts.secret)}</div>
        <p className="block-form__note">{withCode(texts.secretHint)}</p>
      </Card>
      <Divider>{texts.gain}</Divider>
      <p className="block-form__note">{withCode(texts.tools)}</p>
    </BlockSection>
  );
});
