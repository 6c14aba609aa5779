/*
 * Starts the real service on free ports and talks to it over HTTP and bare sockets. One test
 * follows its whole life: no folder yet, two starts at once, requests inside and outside the
 * folder, a gateway that appears later, and a stop while a connection is open.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { type GatewayTarget, MobileWebServerService } from './MobileWebServerService.ts';

test('it serves its folder and nothing beyond, and no overlapping start or idle phone keeps it from stopping', async (t) => {
  t.mock.method(console, 'log', () => {});
  const outside = temporaryDirectory(t);
  const folder = join(outside, 'pages');
  let target: GatewayTarget;
  const service = new MobileWebServerService(folder, () => target);
  t.after(() => service.stop());
  assert.deepEqual(service.getStatus(), { running: false, isMissing: true });
  await assert.rejects(service.start(null), /Mobile web runtime is missing index\.html/);
  mkdirSync(folder);
  // Each file contains its own path, so an answer shows which file was served.
  for (const name of ['secret', 'pages/index.html', 'pages/app.JS']) writeFileSync(join(outside, name), name);

  // The starts take turns, and the second closes the server of the first. The system may hand out
  // the same port again, and then there is no dead port to test.
  const [first, { port, urls }] = await Promise.all([service.start(null), service.start(null)]);
  if (first.port !== port) await assert.rejects(once(connect(first.port!, '127.0.0.1'), 'connect'));
  const index = '200 text/html; charset=utf-8 pages/index.html';
  // The paths go out as written; a URL object would resolve the dots before sending.
  const answers = {
    '/': index,
    '/a/route': index,
    '/app.JS?v=1': '200 application/javascript pages/app.JS',
    '/../secret': index,
    '/%2e%2e%5csecret': index,
    '/%00': index,
    '/..hidden': '403 undefined Forbidden',
    '/%zz': '403 undefined Forbidden',
  };
  for (const [path, answer] of Object.entries(answers)) {
    const [response] = await once(get({ host: '127.0.0.1', port, path }), 'response');
    assert.equal(
      `${response.statusCode} ${response.headers['content-type']} ${await text(response)}`,
      answer,
      path,
    );
  }
  // The addresses are built at each getStatus, so a gateway counts without a restart.
  target = { port: 17888 };
  assert.equal(
    service.getStatus().urls![0],
    `${urls![0]}?gateway=ws%3A%2F%2F${new URL(urls![0]!).hostname}%3A17888`,
  );

  // This connection sends no request. Its error handler keeps a reset by the server from ending
  // the test.
  const phone = connect(port!, '127.0.0.1').on('error', () => {});
  await once(phone, 'connect');
  await service.stop();
  assert.deepEqual(service.getStatus(), { running: false });
});
