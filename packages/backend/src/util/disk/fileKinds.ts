import { looksBinary } from './looksBinary.ts';

export type FileKind = 'pdf' | 'image' | 'text';

const SUPPORTED_PDF_EXTS: ReadonlySet<string> = new Set(['.pdf']);

const IMAGE_MIME_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
]);

const BINARY_EXTS: ReadonlySet<string> = new Set(
  (
    '.zip .tar .gz .exe .dll .so .class .jar .war .7z .doc .docx .xls .xlsx .ppt .pptx .odt .ods .odp ' +
    '.bin .dat .obj .o .a .lib .wasm .pyc .pyo'
  ).split(' '),
);

/** The kind of a file by its first bytes or its name. */
export function detectFileKind(filePath: string, bytes: Uint8Array): FileKind {
  const extension = extensionOf(filePath);
  if (isPdfFile(bytes) || SUPPORTED_PDF_EXTS.has(extension)) return 'pdf';
  if (isImageFile(bytes) || IMAGE_MIME_BY_EXT.has(extension)) return 'image';
  return 'text';
}

export function isPdfFile(bytes: Uint8Array): boolean {
  return startsWith(bytes, '%PDF-');
}

export function isImageFile(bytes: Uint8Array): boolean {
  if (bytes.length < 12) return false;
  return (
    startsWith(bytes, '\x89PNG\r\n\x1a\n') ||
    startsWith(bytes, '\xff\xd8\xff') ||
    isGif(bytes) ||
    isWebp(bytes)
  );
}

/** The media type by content, then by name. */
export function detectImageMime(bytes: Uint8Array, filePath: string): string {
  if (bytes.length >= 8 && startsWith(bytes, '\x89PNG')) return 'image/png';
  if (startsWith(bytes, '\xff\xd8\xff')) return 'image/jpeg';
  if (isGif(bytes)) return 'image/gif';
  if (isWebp(bytes)) return 'image/webp';
  return IMAGE_MIME_BY_EXT.get(extensionOf(filePath)) ?? 'application/octet-stream';
}

export function readImageFile({ bytes, filePath }: { bytes: Uint8Array; filePath: string }): {
  base64: string;
  mimeType: string;
} {
  return { base64: Buffer.from(bytes).toString('base64'), mimeType: detectImageMime(bytes, filePath) };
}

/** Whether a file that is neither a PDF nor an image makes no sense as text; its first bytes are enough. */
export function isBinaryFile(filePath: string, bytes: Uint8Array): boolean {
  const extension = extensionOf(filePath);
  if (BINARY_EXTS.has(extension)) return true;
  return extension !== '.py' && looksBinary(bytes);
}

function isGif(bytes: Uint8Array): boolean {
  return startsWith(bytes, 'GIF87a') || startsWith(bytes, 'GIF89a');
}

function isWebp(bytes: Uint8Array): boolean {
  return startsWith(bytes, 'RIFF') && startsWith(bytes.subarray(8), 'WEBP');
}

function startsWith(bytes: Uint8Array, signature: string): boolean {
  return (
    bytes.length >= signature.length &&
    [...signature].every((sign, index) => sign.charCodeAt(0) === bytes[index])
  );
}

/** From the last dot of the name on, in lower case; a name such as ".bashrc" has none. */
function extensionOf(filePath: string): string {
  const name = filePath.split(/[\\/]/).at(-1) ?? '';
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot).toLowerCase() : '';
}
