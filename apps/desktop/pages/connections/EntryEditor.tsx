/*
 * Draws the form for the draft held in `ManagerState`. The section's definition turns the draft
 * into rows and, where it has steps, into cards; edits go back through `change`, and the observer
 * draws the result. Enter in a text field saves just as the button does.
 */
import { Save, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, useRef } from 'react';
import { Button } from '../shell/kit/Button.tsx';
import { Card } from '../shell/kit/Card.tsx';
import { useBorrowedFocus } from '../shell/kit/focus.ts';
import { useImeGuard } from '../shell/kit/useImeGuard.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { FieldRows } from './form/FieldRows.tsx';
import { StepCards } from './form/StepCards.tsx';
import type { ManagerState } from './ManagerState.ts';

/**
 * Buttons and multi-line fields are no `HTMLInputElement`, so Enter keeps its own meaning there.
 */
const isTextField = (target: EventTarget) => target instanceof HTMLInputElement && target.type !== 'checkbox';

/**
 * The form of one draft. It takes the focus when it opens and gives it back when it closes. It is no element of that
 * name, in which a browser would offer to keep the password.
 */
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
  const saveOnEnter = useImeGuard({
    onKeyDown({ key, target, defaultPrevented }: KeyboardEvent) {
      // A control inside the form that has used Enter itself calls `preventDefault`, and the draft
      // is then not saved.
      if (key === 'Enter' && isTextField(target) && !defaultPrevented) state.saveDraft();
    },
  });
  const { definition, draft, change } = state;
  // This has to stay below the hooks, which React needs in the same order on every render.
  if (!draft) return null;
  const { t } = store.i18n;
  const form = { draft, change, t, store };
  return (
    <div ref={ref} role="none" className="connections-editor" {...saveOnEnter}>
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
