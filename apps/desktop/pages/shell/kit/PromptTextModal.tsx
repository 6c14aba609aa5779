import { useState } from 'react';
import { useTexts } from '../i18n/useTexts.ts';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';
import { Input } from './Input.tsx';

export interface PromptTextModalState {
  /** The text as it is now. */
  title: string;
  /** The heading. */
  label?: string;
  /** Called once: with the trimmed text, or with null when the user cancelled or left the field empty. */
  onDone(value: string | null): void;
}

/** Asks for one line of text, such as a new name. */
export function PromptTextModal({ state, onClose }: { state: PromptTextModalState | null; onClose(): void }) {
  return state && <Prompt key={state.title} state={state} onClose={onClose} />;
}

function Prompt({ state, onClose }: { state: PromptTextModalState; onClose(): void }) {
  const { common } = useTexts();
  const [text, setText] = useState(state.title);
  const heading = state.label || common.rename;
  const finish = (value: string | null) => {
    state.onDone(value);
    onClose();
  };
  const cancel = () => finish(null);
  const save = () => finish(text.trim() || null);
  return (
    <Dialog
      title={heading}
      closeLabel={common.close}
      onClose={cancel}
      onEscape={cancel}
      onBackdropClick={cancel}
      footer={
        <>
          <Button onClick={cancel}>{common.cancel}</Button>
          <Button variant="primary" disabled={!text.trim()} onClick={save}>
            {common.save}
          </Button>
        </>
      }
    >
      <Input
        aria-label={heading}
        placeholder={state.title}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onFocus={(event) => event.target.select()}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          // Else the same press would go on to click the button that gets the focus back.
          event.preventDefault();
          save();
        }}
      />
    </Dialog>
  );
}
