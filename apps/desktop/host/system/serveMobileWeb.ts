/*
 * Serves the files of one folder over HTTP. The target is first turned into a path inside the
 * folder, or refused with 403; then the file is read whole and sent with a type chosen by its
 * extension. A path that is not a file gets the index page.
 */
import { readFile, stat } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, isAbsolute, join, posix, relative, resolve } from 'node:path';
import { percentDecoded } from '@tovrel/shared/util/percentDecoded.ts';

export const INDEX_PAGE = 'index.html';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'application/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Answers with the file that the target names; what names no file is one of the pages' own routes. */
export async function serveMobileWeb(
  folder: string,
  target: string | undefined,
  response: ServerResponse,
): Promise<void> {
  const asked = resolveRequestPath(folder, target || '/');
  if (!asked) {
    response.writeHead(403).end('Forbidden');
    return;
  }
  const status = await stat(asked).catch(() => undefined);
  // A route such as `/chats/5` gets the index page with status 200, and so does a folder or a
  // missing script.
  const path = status?.isFile() ? asked : join(folder, INDEX_PAGE);
  const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream';
  // The head is written only after the read has ended, so a missing index page can still become a
  // 404.
  await readFile(path).then(
    (content) => response.writeHead(200, { 'Content-Type': type }).end(content),
    () => response.writeHead(404).end('Not found'),
  );
}

/** Undefined for a target that cannot be read or that leads out of the folder. */
function resolveRequestPath(folder: string, target: string): string | undefined {
  // The query is cut off before decoding, so an encoded `%3F` stays part of the file's name.
  const decoded = percentDecoded(target.split('?', 1)[0]!);
  if (decoded === undefined) return undefined;
  const path = resolve(
    folder,
    posix.normalize(decoded.replaceAll('\\', '/')).replace(/^\/+/, '') || INDEX_PAGE,
  );
  // `/../a` normalizes to `/a` and stays inside, while `../a` keeps its dots and is refused. On
  // Windows, `relative` answers an absolute path when the two lie on different drives.
  const fromFolder = relative(folder, path);
  return fromFolder.startsWith('..') || isAbsolute(fromFolder) ? undefined : path;
}
