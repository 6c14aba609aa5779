import { logger } from '@tovrel/shared/util/logger.ts';
import { type MouseEvent, type RefObject, useEffect, useEffectEvent } from 'react';
import { replaceSelectionInTextarea } from './textareaEdits.ts';

const log = logger('FileEditorPanel');

/** Copy and Paste in the host's menu. Answers the handler of the right click. */
export function useTextareaMenu(menuId: string, ref: RefObject<HTMLTextAreaElement | null>) {
  const copy = async ({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) => {
    if (selectionEnd > selectionStart)
      await navigator.clipboard.writeText(value.slice(selectionStart, selectionEnd));
  };
  const paste = async () => {
    const text = await navigator.clipboard.readText();
    if (text && ref.current) replaceSelectionInTextarea(ref.current, text);
  };
  const act = useEffectEvent((action: string) => {
    if (ref.current) log.inBackground('Using the clipboard', action === 'copy' ? copy(ref.current) : paste());
  });
  useEffect(() => korvash.ui.onContextMenuAction(({ id, action }) => id === menuId && act(action)), [menuId]);

  return (event: MouseEvent<HTMLTextAreaElement>) => {
    event.preventDefault();
    const canCopy = event.currentTarget.selectionEnd > event.currentTarget.selectionStart;
    log.inBackground('Opening the menu', korvash.ui.showContextMenu({ id: menuId, canCopy, canPaste: true }));
  };
}
