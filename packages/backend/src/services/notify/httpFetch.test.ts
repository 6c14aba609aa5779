/*
 * Runs httpFetch and postJson against a local server whose paths say how it shall answer. It
 * checks which redirects are followed and how refusals and connection failures are worded.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { httpFetch, postJson } from './httpFetch.ts';

test('a redirect counts as a delivery only when the message has gone along', async (t) => {
  const delivered: string[] = [];
  const server = createServer(async (request, response) => {
    // For /302/inbox the status is 302 and the location /inbox. A bare /307 names itself as its
    // location, so it loops until the redirects are used up, after six requests. For /inbox the
    // status is no number and becomes 200.
    const [, status, location = request.url!] = request.url!.split('/');
    if (status === 'inbox') delivered.push(await text(request));
    response.writeHead(Number(status) || 200, { location: location === 'inbox' ? '/inbox' : location }).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const post = (path: string) =>
    postJson(
      httpFetch,
      `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
      { a: 1 },
      'hook',
    );

  await assert.rejects(post('/302/inbox'), { message: 'hook 302: ' });
  await assert.rejects(post('/307'), { message: 'hook 307: ' });
  await assert.rejects(post('/307/data:,ok'), { message: 'hook 307: ' });
  assert.equal(await post('/308/inbox'), 200);
  assert.deepEqual(delivered, ['{"a":1}']);
  await assert.rejects(postJson(httpFetch, 'http://127.0.0.1:2/', {}, 'hook'), {
    message: 'hook: fetch failed (connect ECONNREFUSED 127.0.0.1:2)',
  });
});
