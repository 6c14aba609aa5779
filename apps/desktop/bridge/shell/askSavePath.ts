/*
 * Asks for a folder and a file name in a modal dialog that is built for one call and removed when
 * it closes. The dialog's `returnValue` carries the outcome: submitting the form sets it to Save's
 * value, Replace passes its own, and Cancel or Escape leaves it empty, which answers null. With
 * `taken` given, the dialog also warns and offers Replace.
 */
import type { PathChoice } from '@tovrel/shared/desktop/wire.ts';
import { element } from './element.ts';

/** The save dialog of a system that has none. */
export function askSavePath(
  title: string,
  folder: string,
  name: string,
  taken?: string,
): Promise<PathChoice | null> {
  const input = (value: string) =>
    element('input', { className: 'kit-input', value, required: true, spellcheck: false });
  const [folderInput, nameInput] = [input(folder), input(name)];
  // Needs the type `button`: as a submit button standing before Save, it would be the one that
  // Enter presses.
  const cancel = element(
    'button',
    {
      className: 'kit-button kit-button--secondary kit-button--md',
      type: 'button',
      onclick: () => dialog.close(),
    },
    'Cancel',
  );
  // No submit button, and not where Save stands: a second Enter or click would replace the file.
  const replace = element(
    'button',
    {
      className: 'kit-button kit-button--danger kit-button--md',
      type: 'button',
      onclick: () => dialog.close('replace'),
    },
    'Replace',
  );
  const save = element(
    'button',
    { className: 'kit-button kit-button--primary kit-button--md', value: 'save' },
    'Save',
  );
  const form = element(
    'form',
    { className: 'kit-modal kit-dialog kit-dialog--wide', method: 'dialog' },
    element('div', { className: 'kit-dialog__header' }, element('h2', {}, title)),
    element(
      'div',
      { className: 'kit-dialog__body' },
      element('label', {}, 'Folder', folderInput),
      element('label', {}, 'File name', nameInput),
      ...(taken ? [element('p', { role: 'alert' }, `${taken} already exists.`)] : []),
    ),
    element('div', { className: 'kit-dialog__footer' }, cancel, ...(taken ? [replace] : []), save),
  );
  // Keys typed here must not bubble on to shortcuts that the page listens for further up.
  const dialog: HTMLDialogElement = element(
    'dialog',
    { className: 'shell-dialog', ariaLabel: title, onkeydown: (event) => event.stopPropagation() },
    form,
  );
  document.body.append(dialog);
  dialog.showModal();
  nameInput.focus();
  // Selects the name without its extension: 12 characters of `report.final.pdf`. Without a dot the
  // end is -1, which the browser turns into a huge number and cuts to the length, so all is
  // selected.
  nameInput.setSelectionRange(0, name.lastIndexOf('.'));
  return new Promise((resolve) => {
    dialog.onclose = () => {
      dialog.remove();
      resolve(
        dialog.returnValue
          ? {
              folder: folderInput.value.trim(),
              name: nameInput.value.trim(),
              replaces: dialog.returnValue === 'replace',
            }
          : null,
      );
    };
  });
}
