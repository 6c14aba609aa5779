import { Check, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { KeyboardEvent } from 'react';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Input } from '../shell/kit/Input.tsx';
import { isNativeImeKeyEvent } from '../shell/kit/imeComposition.ts';
import { Toolbar } from '../shell/kit/Toolbar.tsx';
import type { FilePanelModel } from './state/FilePanelModel.ts';

const PLACEHOLDERS = {
  createDirectory: 'promptDirectoryName',
  createFile: 'promptFileName',
  renamePath: 'promptRename',
} as const;

/** Asks for the name of a new or a renamed entry. */
export const InlineActionBar = observer(function InlineActionBar({ model }: { model: FilePanelModel }) {
  const { actions } = model;
  const { filesystem: t, common } = model.store.i18n.t;
  const action = actions.inlinePathAction;
  if (!action) return null;

  const apply = () => void actions.applyInlineAction();
  const onKeyDown = (event: KeyboardEvent) => {
    const answer = { Enter: apply, Escape: actions.closeInlineAction }[event.key];
    if (!answer || isNativeImeKeyEvent(event)) return;
    event.preventDefault();
    answer();
  };
  return (
    <Toolbar className="filesystem-inline-action">
      <span>{t[action.type]}</span>
      <Input
        key={action.type === 'renamePath' ? action.source.path : action.type}
        ref={focusAndSelect}
        compact
        value={action.value}
        placeholder={t[PLACEHOLDERS[action.type]]}
        aria-label={t[PLACEHOLDERS[action.type]]}
        onChange={(event) => actions.setInlineValue(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <IconButton icon={Check} label={common.create} onClick={apply} />
      <IconButton icon={X} label={common.cancel} onClick={actions.closeInlineAction} />
    </Toolbar>
  );
});

function focusAndSelect(input: HTMLInputElement | null): void {
  input?.focus();
  input?.select();
}
