import { element } from './element.ts';

/** The save dialog of a system that has none. */
export function askSavePath(
  title: string,
  folder: string,
  name: string,
): Promise<{ folder: string; name: string } | null> {
  const input = (value: string) =>
    element('input', { className: 'kit-input', value, required: true, spellcheck: false });
  const [folderInput, nameInput] = [input(folder), input(name)];
  const cancel = element(
    'button',
    {
      className: 'kit-button kit-button--secondary kit-button--md',
      type: 'button',
      onclick: () => dialog.close(),
    },
    'Cancel',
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
    ),
    element('div', { className: 'kit-dialog__footer' }, cancel, save),
  );
  const dialog: HTMLDialogElement = element(
    'dialog',
    { className: 'shell-dialog', ariaLabel: title, onkeydown: (event) => event.stopPropagation() },
    form,
  );
  document.body.append(dialog);
  dialog.showModal();
  nameInput.focus();
  nameInput.setSelectionRange(0, name.lastIndexOf('.'));
  return new Promise((resolve) => {
    dialog.onclose = () => {
      dialog.remove();
      resolve(
        dialog.returnValue === 'save'
          ? { folder: folderInput.value.trim(), name: nameInput.value.trim() }
          : null,
      );
    };
  });
}
