/*
 * Tests the port that serves the pages from two sides. The first test sends raw HTTP requests and
 * varies cookie, host and origin one at a time around a set that is accepted. The second floods a
 * terminal while one of two windows is halted in its debugger, then compares what each page
 * received. Counters kept inside the pages show gaps and repeats, and the host's peak memory comes
 * from /proc, so that test depends on Linux.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { request } from 'node:http';
import { test } from 'node:test';
import { MAX_SCROLLBACK } from '@tovrel/shared/terminals/scrollback.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Page } from 'playwright-core';

const UPGRADE = {
  connection: 'Upgrade',
  upgrade: 'websocket',
  'sec-websocket-version': '13',
  'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
};

test("the pages' port gives nothing without the cookie, to another host name or to another origin", async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  // The wait is set up before the reload so that the response cannot slip past; it also reveals
  // the real port behind the host name.
  const [response] = await Promise.all([page.waitForResponse('http://tovrel.localhost/'), desktop.reload()]);
  const { port } = (await response.serverAddr())!;
  // The default value is evaluated only when there is no first cookie, so an empty list fails here
  // with an assertion.
  const [{ name, value, httpOnly } = assert.fail()] = await page.context().cookies();
  assert.ok(httpOnly);
  const own = { host: 'tovrel.localhost', origin: 'http://tovrel.localhost', cookie: `${name}=${value}` };
  const ask = (method: string, path: string, headers: Record<string, string>) =>
    new Promise<number | undefined>((resolve, reject) => {
      // The connection goes to the loopback address while the Host header is whatever the caller
      // passes. agent: false gives each request a connection of its own, so no reused socket can
      // affect the next answer.
      request({ host: '127.0.0.1', port, method, path, headers, agent: false })
        .on('response', (response) => resolve(response.resume().statusCode))
        .on('upgrade', (response, socket) => resolve(socket.destroy() && response.statusCode))
        .on('error', reject)
        .end(method === 'POST' ? '{"channel":"settings:get","args":[]}' : undefined);
    });
  // The three requests cover the page itself, a call over POST and a WebSocket upgrade; with valid
  // headers they give 200, 200 and 101.
  const statuses = (headers: Record<string, string>) =>
    Promise.all([
      ask('GET', '/', headers),
      ask('POST', '/bridge?page=1', headers),
      ask('GET', '/bridge?page=99', { ...headers, ...UPGRADE }),
    ]);

  assert.deepEqual(await statuses(own), [200, 200, 101]);
  const strangers = [
    { cookie: '' },
    { cookie: `${name}=${'A'.repeat(value.length)}` },
    { host: `127.0.0.1:${port}` },
    { host: 'tovrel.localhost.example.test' },
    { origin: 'http://example.test' },
    { origin: 'null' },
  ];
  for (const stranger of strangers)
    assert.deepEqual(await statuses({ ...own, ...stranger }), [403, 403, 403], JSON.stringify(stranger));
  // A missing origin is accepted for loading the page, but not for the two bridge requests.
  assert.deepEqual(await statuses({ host: own.host, cookie: own.cookie }), [200, 403, 403]);
  // Node.js sends the path as written, without resolving "..". Without the cookie, the detour
  // through /opening/ is refused, while the icon is served.
  assert.equal(await ask('GET', '/opening/../index.html', { host: own.host }), 403);
  assert.equal(await ask('GET', '/icon.svg', { host: own.host }), 200);
  // These carry valid headers, so the 404 is about the path alone, in plain and in percent-encoded
  // form.
  for (const path of ['/../../package.json', '/..%2f..%2fpackage.json'])
    assert.equal(await ask('GET', path, own), 404);
});

/** Keeps the end of a tab's output in the page. */
function follow(page: Page) {
  // The offset marks the end of a chunk: 10 characters with offset 110 start at 100. If the page
  // had reached 90, that is a gap and sinceGap restarts at 10; if it had reached 105, the chunk
  // counts as an overlap. The handle returned refers to the live object, so later reads see
  // current values.
  return page.evaluateHandle(() => {
    const view = { tail: '', end: 0, received: 0, sinceGap: 0, overlaps: 0 };
    korvash.terminal.onData(({ terminalId, data, offset }) => {
      if (terminalId !== 'flood') return;
      if (offset - data.length < view.end) view.overlaps++;
      Object.assign(view, {
        tail: (view.tail + data).slice(-2000),
        end: offset,
        received: view.received + data.length,
        sinceGap: (offset - data.length > view.end ? 0 : view.sinceGap) + data.length,
      });
    });
    return view;
  });
}

test('a page that stops reading holds up no other and costs the host no memory, and catches up afterwards', async (t) => {
  const desktop = await startDesktop(t, { uiSettings: { terminal: { scrollback: MAX_SCROLLBACK } } });
  const stalled = await desktop.openWindow();
  // Both pages listen before the tab exists, so their counts start with its first output.
  const [reading, waiting] = await Promise.all([follow(desktop.page), follow(stalled)]);
  await desktop.page.evaluate(() =>
    korvash.terminal.createTab({ type: 'local', id: 'flood', title: 'Flood', cols: 200, rows: 24 }),
  );
  const debuggerOf = await stalled.context().newCDPSession(stalled);
  await debuggerOf.send('Debugger.enable');
  const paused = new Promise((resolve) => debuggerOf.once('Debugger.paused', resolve));
  // The evaluation does not finish while the page is halted, so it is awaited only after the
  // resume; awaiting it here would hang the test.
  const resumed = debuggerOf.send('Runtime.evaluate', { expression: 'debugger' });
  await paused;

  const flood = async (megabytes: number) => {
    // printf pads to 199 digits and yes adds a newline, so lines are 200 bytes and 40 megabytes
    // make 200,000 of them. The end mark passes through shell arithmetic, so the echoed command
    // shows end=$((40)) and only the finished output contains end=40.
    const command = `yes $(printf '%0199d' 0) | head -c ${megabytes}000000; echo end=$((${megabytes}))\n`;
    await desktop.page.evaluate((line) => korvash.terminal.write('flood', line), command);
    await desktop.page.waitForFunction(
      ([view, end]) => view.tail.includes(end),
      [reading, `end=${megabytes}`] as const,
      { timeout: 0, polling: 50 },
    );
    // VmHWM is the highest resident size so far, in kilobytes. It never falls as the process runs,
    // so the difference between the two readings is what the larger flood added.
    return Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${desktop.host.pid}/status`, 'utf8'))![1]) / 1024;
  };
  // The heap grows to its working size first.
  const [warmMegabytes, peakMegabytes] = [await flood(40), await flood(200)];
  t.diagnostic(
    `peak memory: ${warmMegabytes.toFixed(0)} MB after 40 MB, ${peakMegabytes.toFixed(0)} MB after 200 MB more`,
  );
  // What waits for a page is as long as the longest scrollback; on a busy machine some of it is not yet collected.
  assert.ok(peakMegabytes - warmMegabytes < 180);

  await debuggerOf.send('Debugger.resume');
  await resumed;
  // Equal tails show that the stalled page has reached the same end as the one that kept reading.
  await waitFor(
    'both pages to agree',
    async () => (await waiting.jsonValue()).tail === (await reading.jsonValue()).tail,
  );
  const { received, sinceGap, overlaps } = await waiting.jsonValue();
  // About 240 million characters were produced, so a count below 20 million means that most were
  // dropped for this page and not queued.
  assert.ok(received < 20_000_000, `${received} characters were kept for the stalled page`);
  // At 200 characters a line, the unbroken stretch after the last gap must be enough to fill the
  // longest scrollback.
  assert.ok(
    sinceGap >= MAX_SCROLLBACK * 200,
    `its scrollback has a hole ${sinceGap} characters above the end`,
  );
  // No chunk may begin before the position already reached, in either page: catching up must not
  // deliver text twice.
  assert.deepEqual([overlaps, (await reading.jsonValue()).overlaps], [0, 0]);
});
