/*
 * Maps file extensions to media types by a fixed table, without looking at the content.
 */
import { extname } from 'node:path';

const PLAIN_TEXT = 'text/plain; charset=utf-8';

const MIME_TYPES: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
  ['.ico', 'image/x-icon'],
  ['.svg', 'image/svg+xml'],
  ['.avif', 'image/avif'],
  ['.pdf', 'application/pdf'],
  ['.json', 'application/json'],
  ...'.md .txt .log .yaml .yml .xml .csv .ini .env .js .ts .tsx .jsx .go .py .rs .java .c .cpp .h .hpp .sh .zsh'
    .split(' ')
    .map((extension): [string, string] => [extension, PLAIN_TEXT]),
]);

/** The media type that the name of a file suggests. */
export function guessMimeType(path: string): string {
  // Case does not matter and the last extension counts: `Photo.JPG` gives `image/jpeg`, while
  // `a.tar.gz` is looked up as `.gz` and falls back to the general binary type.
  return MIME_TYPES.get(extname(path).toLowerCase()) ?? 'application/octet-stream';
}
