import { Save, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useRef } from 'react';
import { Button } from '../shell/kit/Button.tsx';
import { Card } from '../shell/kit/Card.tsx';
import { useBorrowedFocus } from '../shell/kit/focus.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { FieldRows } from './form/FieldRows.tsx';
import { StepCards } from './form/StepCards.tsx';
import type { ManagerState } from './ManagerState.ts';

/** The form of one draft. It takes the focus when it opens and gives it back when it closes. */
export const EntryEditor = observer(function EntryEditor({
  store,
  state,
}: {
  store: AppStore;
  state: ManagerState;
}) {
  const ref = useRef<HTMLDivElement>(null);
  useBorrowedFocus(ref, (editor) => {
    editor.querySelector('input')?.focus();
  });
  const { definition, draft, change } = state;
  if (!draft) return null;
  const { t } = store.i18n;
  const form = { draft, change, t, store };
  return (
    <div ref={ref} className="connections-editor">
      <div className="connections-editor__cards">
        <Card>
          <FieldRows fields={definition.fields(form)} />
        </Card>
        {definition.steps && <StepCards steps={definition.steps(form)} t={t} />}
      </div>
      <div className="connections-editor__actions">
        <Button
          variant="primary"
          icon={Save}
          title={t.common.save}
          loading={state.isSaving}
          onClick={state.saveDraft}
        >
          {t.common.save}
        </Button>
        <Button variant="danger" icon={Trash2} title={t.common.delete} onClick={state.deleteCurrent}>
          {t.common.delete}
        </Button>
      </div>
    </div>
  );
});
