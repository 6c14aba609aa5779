/*
 * A click turns listening on, and listening hangs key and mouse listeners on the whole window
 * until a shortcut, Enter, Tab, a second click or a press elsewhere ends it. The component itself
 * remembers only whether it is listening. The shortcut belongs to the caller: a captured one goes
 * out through onChange and is shown once it comes back as value.
 */
import { Keyboard } from 'lucide-react';
import { Fragment, useEffect, useEffectEvent, useId, useState } from 'react';
import { useFieldLabel } from './kit/useFieldLabel.ts';
import {
  captureCommandDraftShortcut,
  formatCommandDraftShortcut,
  resolveCommandDraftShortcut,
} from './shortcuts.ts';
import './ShortcutRecorder.css';

interface ShortcutRecorderProps {
  /** The stored shortcut; empty when it is disabled. */
  value: string;
  disabledLabel: string;
  listeningLabel: string;
  onChange(value: string): void;
}

/** A button that, once clicked, takes the next shortcut pressed. Escape disables it; Enter and Tab leave it as it is. */
export function ShortcutRecorder({ value, disabledLabel, listeningLabel, onChange }: ShortcutRecorderProps) {
  const [isListening, setListening] = useState(false);
  const id = useId();
  const rowLabelId = useFieldLabel({})['aria-labelledby'];

  const record = useEffectEvent((event: KeyboardEvent) => {
    const captured = captureCommandDraftShortcut(event);
    // Leaves before the event is stopped, so Tab still moves the focus on.
    if (captured === null && event.key === 'Tab') return setListening(false);
    // Everything else is swallowed, even a key that captures nothing. Enter would otherwise also
    // click the focused button.
    event.preventDefault();
    event.stopImmediatePropagation();
    if (captured !== null) onChange(resolveCommandDraftShortcut(captured));
    // Any other key without a capture leaves the button listening for the next one.
    if (captured !== null || event.key === 'Enter') setListening(false);
  });

  useEffect(() => {
    if (!isListening) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const stopOutside = ({ target }: MouseEvent) => {
      // A press on the recorder is left to onClick. Ending here as well would let the click that
      // follows start listening again.
      if (!(target instanceof Element && target.closest('.shortcut-recorder'))) setListening(false);
    };
    window.addEventListener('keydown', (event) => record(event), options);
    window.addEventListener('mousedown', stopOutside, options);
    return () => listening.abort();
  }, [isListening]);

  const keys = isListening ? '' : formatCommandDraftShortcut(value, '');
  return (
    <button
      type="button"
      className="kit-input kit-select shortcut-recorder"
      aria-pressed={isListening}
      aria-labelledby={rowLabelId && `${rowLabelId} ${id}`}
      onClick={() => setListening(!isListening)}
    >
      <span id={id} className="truncate">
        {keys ? <Keys names={keys.split('+')} /> : isListening ? listeningLabel : disabledLabel}
      </span>
      <Keyboard />
    </button>
  );
}

function Keys({ names }: { names: string[] }) {
  return names.map((name, index) => (
    <Fragment key={index}>
      {index > 0 && '+'}
      <kbd>{name}</kbd>
    </Fragment>
  ));
}
