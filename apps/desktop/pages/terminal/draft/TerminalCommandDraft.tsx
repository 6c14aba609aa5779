import { SendHorizontal, Terminal, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type CSSProperties, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useBorrowedFocus } from '../../shell/kit/focus.ts';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Layer } from '../../shell/kit/Layer.tsx';
import { Select, type SelectHandle } from '../../shell/kit/Select.tsx';
import { TextArea } from '../../shell/kit/TextArea.tsx';
import { formatCommandDraftShortcut } from '../../shell/shortcuts.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import type { CommandDraftPosition } from './CommandDraftFlow.ts';

const PROFILE_MENU = 'command-draft__profiles';

interface TerminalCommandDraftProps {
  store: AppStore;
  shortcut: string;
  position: CommandDraftPosition | undefined;
  /** Stands there selected, so that another one takes its place. */
  firstPrompt: string;
  onSubmit(prompt: string, profileId: string): void;
  onCancel(): void;
}

/** The popover in which the user says what command is wanted. It is rendered only while it is open. */
export const TerminalCommandDraft = observer(function TerminalCommandDraft(props: TerminalCommandDraftProps) {
  const { store, position, onSubmit, onCancel } = props;
  const texts = store.i18n.t.terminal;
  const popover = useRef<HTMLDivElement>(null);
  const select = useRef<SelectHandle>(null);
  const [prompt, setPrompt] = useState(props.firstPrompt);
  useBorrowedFocus(popover, (element) => {
    const field = element.querySelector('textarea')!;
    field.focus();
    field.select();
  });

  useEffect(() => {
    const onPress = ({ target }: MouseEvent) => {
      if (!(target as Element).closest(`.command-draft, .${PROFILE_MENU}`)) onCancel();
    };
    const onKey = (event: globalThis.KeyboardEvent) => {
      // An input method and the open menu of profiles have their own use for it.
      if (event.key !== 'Escape' || event.isComposing || document.querySelector(`.${PROFILE_MENU}`)) return;
      event.preventDefault();
      event.stopPropagation();
      onCancel();
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    document.addEventListener('mousedown', onPress, options);
    document.addEventListener('keydown', onKey, options);
    return () => listening.abort();
  }, [onCancel]);

  const profileId = store.commandDraftProfileId;
  const profiles = store.settings?.models.profiles.map(({ id, name }) => ({ value: id, label: name })) ?? [];
  const shortcut = formatCommandDraftShortcut(props.shortcut, '');
  const submit = () => onSubmit(prompt.trim(), profileId);
  const submitOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    submit();
  };
  const place = position && { '--draft-left': `${position.left}px`, '--draft-top': `${position.top}px` };

  return (
    <Layer>
      <div
        ref={popover}
        role="dialog"
        aria-label={texts.commandDraftTitle}
        className="command-draft"
        style={place as CSSProperties}
      >
        <div className="command-draft__line">
          <span className="command-draft__sigil">[cmd]</span>
          <span className="command-draft__title truncate">{texts.commandDraftTitle}</span>
          <IconButton icon={X} size="xs" label={texts.commandDraftTitle} onClick={onCancel} />
        </div>
        <div className="command-draft__prompt">
          <span aria-hidden>$</span>
          <TextArea
            rows={1}
            aria-label={texts.commandDraftPlaceholder}
            placeholder={texts.commandDraftPlaceholder}
            value={prompt}
            onChange={(event) => setPrompt(event.target.value)}
            onKeyDown={submitOnEnter}
          />
        </div>
        <div className="command-draft__line">
          <span role="none" className="command-draft__profile" onClick={() => select.current?.toggle()}>
            <Terminal />
            <Select
              ref={select}
              variant="bare"
              hideArrow
              aria-label={texts.commandDraftProfile}
              menuClassName={PROFILE_MENU}
              disabled={!profileId}
              value={profileId}
              options={profileId ? profiles : [{ value: '', label: texts.commandDraftNoProfile }]}
              onChange={store.setCommandDraftProfileId}
            />
          </span>
          <span className="command-draft__hint truncate">
            {shortcut ? texts.commandDraftShortcutHint(shortcut) : texts.commandDraftShortcutDisabledHint}
          </span>
          <IconButton
            icon={SendHorizontal}
            variant="primary"
            label={texts.commandDraftSend}
            disabled={!prompt.trim() || !profileId}
            onClick={submit}
          />
        </div>
      </div>
    </Layer>
  );
});
