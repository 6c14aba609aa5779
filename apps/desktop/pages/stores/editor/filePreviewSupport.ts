import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';

export type FilePreviewKind = 'text' | 'image' | 'pdf';

export type FilePreviewSupport =
  | { supported: true; kind: FilePreviewKind }
  | { supported: false; reason: 'fileTooLarge'; kind: FilePreviewKind }
  | { supported: false; reason: 'unsupportedType' };

export const TEXT_PREVIEW_MAX_BYTES = 1024 * 1024;
export const MEDIA_PREVIEW_MAX_BYTES = 32 * 1024 * 1024;
/** A file whose name says nothing is tried as text only while a wrong guess costs little. */
const UNKNOWN_EXTENSION_MAX_PREVIEW_BYTES = 128 * 1024;

const words = (list: string) => new Set(list.split(/\s+/));

const KNOWN_TEXT_FILENAMES =
  words(`makefile dockerfile .gitignore .gitattributes .npmrc .yarnrc .env .env.local
  .env.development .env.production`);
const TEXT_EXTENSIONS = words(`.txt .md .markdown .json .jsonc .yaml .yml .toml .xml .csv .tsv .ini .cfg .conf
  .log .sh .bash .zsh .ps1 .fish .js .jsx .ts .tsx .mjs .cjs .css .scss .less .html .htm .vue .svelte .py .go .rs
  .java .kt .c .cc .cpp .h .hpp .cs .php .rb .swift .sql .proto .dockerfile`);
const IMAGE_EXTENSIONS = words('.png .jpg .jpeg .gif .webp .bmp .ico .svg .avif');
const PDF_EXTENSIONS = words('.pdf');
const BINARY_EXTENSIONS =
  words(`.zip .gz .tar .7z .rar .mp3 .wav .flac .mp4 .mov .avi .mkv .woff .woff2 .ttf .otf
  .eot .exe .dll .so .dylib .wasm .class .jar .pyc .o .a .bin`);

/** Whether the editor may open the entry, judged by its name and size. */
export function resolveFilePreviewSupport({
  name,
  size,
  isDirectory,
}: Pick<FileSystemEntry, 'name' | 'size' | 'isDirectory'>): FilePreviewSupport {
  const unsupported = { supported: false, reason: 'unsupportedType' } as const;
  if (isDirectory || BINARY_EXTENSIONS.has(getLowercaseExtension(name))) return unsupported;
  const kind = resolveKnownPreviewKind(name);
  if (!kind)
    return size > UNKNOWN_EXTENSION_MAX_PREVIEW_BYTES ? unsupported : { supported: true, kind: 'text' };
  const limit = kind === 'text' ? TEXT_PREVIEW_MAX_BYTES : MEDIA_PREVIEW_MAX_BYTES;
  return size > limit ? { supported: false, reason: 'fileTooLarge', kind } : { supported: true, kind };
}

/** How the editor reads a path: whatever it does not know, as text. */
export function resolveFilePreviewKindForPath(path: string): FilePreviewKind {
  return resolveKnownPreviewKind(path) ?? 'text';
}

function resolveKnownPreviewKind(name: string): FilePreviewKind | null {
  const extension = getLowercaseExtension(name);
  if (KNOWN_TEXT_FILENAMES.has(name.toLowerCase()) || TEXT_EXTENSIONS.has(extension)) return 'text';
  if (IMAGE_EXTENSIONS.has(extension)) return 'image';
  return PDF_EXTENSIONS.has(extension) ? 'pdf' : null;
}

function getLowercaseExtension(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot === -1 ? '' : name.slice(dot).toLowerCase();
}
