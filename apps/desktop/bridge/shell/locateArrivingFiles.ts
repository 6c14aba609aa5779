import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';

/**
 * Answers a function that tells at once where a dropped, pasted or chosen file lies. A page cannot know that and the
 * shell cannot say it at once, so the event that brings files is held back until their paths are here, and then repeated.
 */
export function locateArrivingFiles(askShell: (count: number) => Promise<string[]>): (file: File) => string {
  const paths = new WeakMap<File, string>();
  const turns = new TurnQueue();

  function holdBack(event: Event, files: File[], repetition: Event): void {
    const [target] = event.composedPath();
    event.preventDefault();
    event.stopImmediatePropagation();
    void turns.run(async () => {
      globalThis.korvashFiles = files;
      // Their contents can be read without the paths.
      const located = await askShell(files.length).catch(() => []);
      globalThis.korvashFiles = [];
      for (const [index, file] of files.entries()) paths.set(file, located[index] ?? '');
      target?.dispatchEvent(repetition);
    });
  }

  const init = { bubbles: true, cancelable: true, composed: true };
  const onDrop = (event: DragEvent) => {
    const dataTransfer = event.isTrusted && copyWithFiles(event.dataTransfer);
    if (!dataTransfer) return;
    const { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey } = event;
    const pointer = { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey };
    holdBack(event, [...dataTransfer.files], new DragEvent('drop', { ...init, ...pointer, dataTransfer }));
  };
  const onPaste = (event: ClipboardEvent) => {
    // A repeated event inserts nothing, so one that brings text for a plain field goes its way.
    const isField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement;
    const bringsText = isField && event.clipboardData?.types.includes('text/plain');
    const clipboardData = event.isTrusted && !bringsText && copyWithFiles(event.clipboardData);
    if (clipboardData)
      holdBack(event, [...clipboardData.files], new ClipboardEvent('paste', { ...init, clipboardData }));
  };
  const onChange = (event: Event) => {
    const files =
      event.target instanceof HTMLInputElement && event.isTrusted ? [...(event.target.files ?? [])] : [];
    if (files.length > 0) holdBack(event, files, new Event('change', init));
  };
  addEventListener('drop', onDrop, { capture: true });
  addEventListener('paste', onPaste, { capture: true });
  addEventListener('change', onChange, { capture: true });
  return (file) => paths.get(file) ?? '';
}

/** What an event carries can be read only while it is dispatched. Undefined when there is no file among it. */
function copyWithFiles(carried: DataTransfer | null): DataTransfer | undefined {
  if (!carried?.files.length) return undefined;
  const copy = new DataTransfer();
  for (const file of carried.files) copy.items.add(file);
  for (const type of carried.types) if (type !== 'Files') copy.setData(type, carried.getData(type));
  return copy;
}
