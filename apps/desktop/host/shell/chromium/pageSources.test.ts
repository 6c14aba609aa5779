import assert from 'node:assert/strict';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { builtPages } from './pageSources.ts';

test('windows that are open while the pages are built anew still get every part of theirs', async (t) => {
  const folder = temporaryDirectory(t);
  mkdirSync(join(folder, 'assets'));
  writeFileSync(join(folder, 'index.html'), 'old page');
  writeFileSync(join(folder, 'assets/view-1.js'), 'old view');
  const pages = builtPages(folder);
  const server = createServer((request, response) => void pages.serve(request, response, request.url!));
  t.after(() => server.close());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const read = async (path: string) => {
    const response = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`);
    return [response.status, response.headers.get('content-type'), await response.text()];
  };
  assert.deepEqual(await read('/'), [200, 'text/html; charset=utf-8', 'old page']);

  rmSync(join(folder, 'assets'), { recursive: true });
  writeFileSync(join(folder, 'index.html'), 'new page');
  assert.deepEqual(await read('/assets/view-1.js'), [200, 'text/javascript', 'old view']);
  assert.deepEqual(await read('/'), [200, 'text/html; charset=utf-8', 'old page']);
  assert.equal((await read('/assets/view-2.js'))[0], 404);
});
