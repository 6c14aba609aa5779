/**
 * Decides whether a paste brings pictures or text, and turns a picture into a data URL. A
 * clipboard's items are looked through first, then its files, and only then its text; both lists
 * pass the same check of type or name. No state is kept between calls.
 */
export const SUPPORTED_IMAGE_MIME_TYPES: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/jpg',
  'image/gif',
  'image/webp',
]);

export const SUPPORTED_IMAGE_EXTENSIONS: readonly string[] = ['.png', '.jpg', '.jpeg', '.gif', '.webp'];

type ClipboardData = Partial<Pick<DataTransfer, 'items' | 'files' | 'getData'>> | null | undefined;

export type RichInputClipboardPaste = { kind: 'imageFiles'; files: File[] } | { kind: 'text'; text: string };

export function toArray<Item>(list: ArrayLike<Item> | null | undefined): Item[] {
  return Array.from(list ?? []);
}

/** Whether a file can be attached to a chat message as a picture, by its type or by its name. */
export function isRecognizedImageFile({ type = '', name = '' }: { type?: string; name?: string }): boolean {
  // Either one is enough: "SHOT.PNG" passes with an empty type, and "photo" passes as image/jpg.
  return (
    SUPPORTED_IMAGE_MIME_TYPES.has(type.toLowerCase()) ||
    SUPPORTED_IMAGE_EXTENSIONS.some((extension) => name.toLowerCase().endsWith(extension))
  );
}

export function extractClipboardImageFiles(clipboard: ClipboardData): File[] {
  const fromItems = toArray(clipboard?.items)
    .flatMap((item) => (item.kind === 'file' ? (item.getAsFile() ?? []) : []))
    .filter(isRecognizedImageFile);
  // The two lists are never joined, so a picture standing in both is not attached twice.
  return fromItems.length > 0 ? fromItems : toArray(clipboard?.files).filter(isRecognizedImageFile);
}

/** What a paste brings. Pictures win over the text that programs put beside them. */
export function resolveRichInputClipboardPaste(clipboard: ClipboardData): RichInputClipboardPaste {
  const files = extractClipboardImageFiles(clipboard);
  if (files.length > 0) return { kind: 'imageFiles', files };
  return { kind: 'text', text: clipboard?.getData?.('text/plain') ?? '' };
}

export function readFileAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    // The result's type also admits a buffer and null, so the check narrows it to a string.
    reader.onload = () => resolve(typeof reader.result === 'string' ? reader.result : '');
    reader.onerror = () => reject(new Error('Failed to read image file.', { cause: reader.error }));
    reader.readAsDataURL(file);
  });
}
