import { readdir, readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { extname, join, relative, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { CONTENT_SECURITY_POLICY } from '@tovrel/shared/desktop/pagePolicy.ts';

const POLICY = `${CONTENT_SECURITY_POLICY}; frame-ancestors 'none'`;

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Where the windows' page comes from; it only meets requests that were let in. */
export interface PageSource {
  /** `path` is normalised and still has its percent escapes. */
  serve(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> | void;
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

/**
 * The pages as they are now, some 5 MB: after an update the next start builds others in their place, while the windows
 * of this host still load parts of theirs.
 */
export function builtPages(folder: string): PageSource {
  const pages = readFiles(folder).catch(() => new Map<string, Buffer>());
  return {
    async serve(_request, response, path) {
      const file = path === '/' ? '/index.html' : path;
      const content = (await pages).get(file);
      if (!content) {
        response
          .writeHead(404, { 'content-type': 'text/plain' })
          .end(`${join(folder, file)} is missing; "npm start" builds the pages.`);
        return;
      }
      response.writeHead(200, {
        'content-type': CONTENT_TYPES[extname(file)] ?? 'application/octet-stream',
        'content-security-policy': POLICY,
        'x-content-type-options': 'nosniff',
        // An asset's name changes with its content, and the browser keeps the compiled code of what it may cache.
        'cache-control': path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      });
      response.end(content);
    },
    upgrade: (_request, socket) => socket.destroy(),
  };
}

/** All files below a folder, by their paths in an address. */
async function readFiles(folder: string): Promise<Map<string, Buffer>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  const toAddress = (path: string) => `/${relative(folder, path).replaceAll(sep, '/')}`;
  return new Map(
    await Promise.all(paths.map(async (path) => [toAddress(path), await readFile(path)] as const)),
  );
}

/** The pages straight from their sources, reloading as those are edited. */
export async function editedPages(configFile: string): Promise<PageSource> {
  // A user's "production" would have the whole page load anew at each edit.
  delete process.env.NODE_ENV;
  const { createServer: createVite } = await import('vite');
  // It never listens: Vite only takes the sockets that were let in from it.
  const sockets = createServer();
  const vite = await createVite({
    configFile,
    clearScreen: false,
    server: { middlewareMode: true, ws: { server: sockets } },
  });
  return {
    serve(request, response) {
      // Reloading components in place begins with an inline script.
      response.setHeader('content-security-policy', POLICY.replace('script-src', "$& 'unsafe-inline'"));
      vite.middlewares(request, response);
    },
    upgrade: (request, socket, head) => sockets.emit('upgrade', request, socket, head),
  };
}
