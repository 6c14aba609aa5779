/*
 * Tests the observability dashboard in a real Chromium. Some tests load it from a running host;
 * the others render its HTML here and let the test answer the page's HTTP and WebSocket requests
 * through open and push. Tests about polling install a fake clock before the page loads and then
 * move it forward until the page shows what they expect. All pages come from newPage, which also
 * fails a test on an uncaught script error.
 */
import assert from 'node:assert/strict';
import { execSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import {
  renderDashboardHtml,
  renderLiveDashboardHtml,
} from '@tovrel/backend/services/dashboard/renderDashboardHtml.ts';
import { type DashboardState, emptyFleet } from '@tovrel/shared/observability/dashboard.ts';
import { presentDashboard } from '@tovrel/shared/observability/presentDashboard.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startObservedHost } from '@tovrel/testing/observability/observedHost.ts';
import { troubledFleet } from '@tovrel/testing/observability/troubledFleet.ts';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { chromium, type Page, type WebSocketRoute } from 'playwright-core';

/**
 * Closes an attribute in either kind of quotes, opens a tag and ends a script block. The "&amp;"
 * at the end must be shown literally, which fails if a text is escaped too little.
 */
const HOSTILE = `"'><img src=x onerror=alert(1)></script>&amp;`;

/**
 * playwright-core brings no browser along, so the chromium on the PATH is used. Without one, the
 * command throws and no test here runs. The browser is shared; each test gets its own page.
 */
const browser = await chromium.launch({
  executablePath: execSync('command -v chromium', { encoding: 'utf8' }).trim(),
});
after(() => browser.close());

/**
 * Adds what presentDashboard derives, such as the headline, to the raw fleet. Derived fields win
 * where both have the same key.
 */
function stateOf({ fleet, extras }: ReturnType<typeof troubledFleet>): DashboardState {
  return { ...fleet, ...presentDashboard(fleet, extras) };
}

async function newPage(t: TestContext, options?: Parameters<typeof browser.newPage>[0]): Promise<Page> {
  const page = await browser.newPage(options);
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  // Errors are checked when the test ends, so a script failure counts even if every assertion
  // before it held.
  t.after(async () => {
    await page.close();
    assert.deepEqual(errors, []);
  });
  return page;
}

/** Opens the document with the test in the gateway's place; `subscribed` waits for the page's next request. */
async function open(page: Page, html: string, root = 'https://ops.example') {
  const requests = new Listeners<[socket: WebSocketRoute, id: string]>();
  await page.route('**/dashboard?*', (route) => route.fulfill({ contentType: 'text/html', body: html }));
  // The route never connects to a server, so what the page sends ends here and what it receives
  // comes from push.
  await page.routeWebSocket(/./, (socket) =>
    socket.onMessage((text) => requests.notify(socket, JSON.parse(String(text)).id)),
  );
  // Listening starts before the navigation, or the page's first request could pass unheard.
  const subscribed = requests.next();
  await page.goto(`${root}/dashboard?access_token=s3cret`);
  // The promise is returned inside an object on purpose: returned bare, it would be awaited along
  // with open, which would then hang for the static page.
  return { subscribed, requests };
}

const push = (socket: WebSocketRoute, data: object) =>
  socket.send(JSON.stringify({ type: 'gateway:event', event: 'observability:dashboard', data }));

test('the page says that a disk fills up, without a reload', async (t) => {
  const { host, directory, url, observe } = await startObservedHost(t);
  const table = join(directory, 'df.txt');
  // Writes a table as df prints it: 40 percent becomes 40000 blocks used and 60000 available out
  // of 100000.
  const fill = (percent: number) =>
    writeFileSync(
      table,
      `Filesystem 1024-blocks Used Available Capacity Mounted on\n/dev/sda1 100000 ${percent * 1000} ${(100 - percent) * 1000} ${percent}% /\n`,
    );
  fill(40);
  // Puts a df on the PATH that prints this table, so the test decides how full the disk is.
  programsOnPath(t, { df: `cat '${table}'` });
  observe();
  const page = await newPage(t);
  await page.goto(`${url}/dashboard`);
  // Registered after the first navigation, so only a later one fails the test.
  page.on('framenavigated', () => assert.fail('The page was reloaded.'));

  host.services.resourceMonitorService.start(await host.openTab(directory), 'test', 500);
  // The machine that runs the tests may be busy with others.
  await page.locator('#headline', { hasText: /All clear · 1 host reporting|near a limit/ }).waitFor();
  await page.locator('#fleet', { hasText: '40.0%' }).waitFor();
  fill(96);
  await page.locator('#headline', { hasText: '1 critical · Local disk full' }).waitFor();
  await page.locator('#capacity tr.bad', { hasText: '96.0%' }).waitFor();
});

test('hostile texts stay text, as served and after a push, which draws the same page', async (t) => {
  const state = stateOf(troubledFleet((plain) => HOSTILE + plain));
  const page = await newPage(t);
  const { subscribed } = await open(
    page,
    renderLiveDashboardHtml(state, { title: HOSTILE, dataUrl: HOSTILE }),
  );
  const [socket] = await subscribed;
  // Kept for the last assertion: after a push of the same state, the browser must draw exactly the
  // markup that the server rendered.
  const served = await page.locator('main').innerHTML();
  assert.deepEqual([await page.title(), await page.locator('img').count()], [HOSTILE, 0]);
  assert.equal(await page.locator('#fleet td').first().textContent(), `${HOSTILE}web-01`);

  // This state carries nothing but its time. The page has to draw the absent lists as empty ones.
  push(socket, { at: state.at + 1000 });
  await page.getByText('LIVE · updated 14:09:42 UTC').waitFor();
  // The texts come in document order, not in the order of the selectors.
  assert.deepEqual(await page.locator('#fleet, #apm-trace, #situation').allInnerTexts(), [
    'All clear.',
    'No hosts reporting yet.',
    'No traces yet.',
  ]);
  push(socket, state);
  await page.getByText('LIVE · updated 14:09:41 UTC').waitFor();
  assert.equal(await page.locator('main').innerHTML(), served);
});

test('without its socket the page polls with its token, and an outdated replay does not undo that', async (t) => {
  const { fleet, extras } = troubledFleet();
  const state = stateOf({ fleet: { ...fleet, hostNames: { 'core-sw1': 'Core switch' } }, extras });
  const page = await newPage(t);
  await page.clock.install();
  // The page lies below a path, so it has to derive the addresses of its JSON and its socket from
  // its own location.
  const root = 'https://ops.example/below';
  await page.route(`${root}/dashboard/json?access_token=s3cret`, (route) => route.fulfill({ json: state }));
  const { subscribed, requests } = await open(page, renderLiveDashboardHtml(emptyFleet(1)), root);
  const [socket] = await subscribed;
  assert.equal(socket.url(), 'wss://ops.example/below/?access_token=s3cret');
  // Asked for before the close, so that the page's new subscription cannot be missed.
  const subscribedAgain = requests.next();
  await socket.close();
  // Moves the page's time on by one second per round until a poll has brought the state. The
  // number of rounds stays open, since the answers still take real time.
  while ((await page.locator('#headline').textContent()) !== state.headline) await page.clock.runFor(1000);
  const [secondSocket, id] = await subscribedAgain;
  assert.equal(id, 'dash-2');

  await page.getByRole('button', { name: 'Open host' }).first().press('Enter');
  assert.equal(await page.evaluate('document.activeElement.id'), 'fleet');
  // Marks the table with an id. Redrawing this section would replace the table and lose the mark,
  // so finding it at the end shows that neither push touched it.
  await page.locator('#slo table').evaluate((table) => table.setAttribute('id', 'untouched'));
  push(secondSocket, emptyFleet(2));
  // The hosts arrive in reverse order, so the opened host has to be remembered by what it is and
  // not by its row.
  push(secondSocket, { ...state, at: state.at + 1000, hosts: state.hosts.toReversed() });
  await page.getByText('LIVE · updated 14:09:42 UTC').waitFor();
  assert.deepEqual(await page.locator('#fleet tr:visible td:first-child').allTextContents(), ['Core switch']);
  assert.equal(await page.locator('#untouched').count(), 1);
});

test('an update leaves the focus and the selection, and a page without its host does not pass for live', async (t) => {
  const { fleet, extras } = troubledFleet();
  const state = stateOf({ fleet, extras });
  const page = await newPage(t);
  await page.clock.install();
  await page.route('**/dashboard/json?*', (route) => route.abort());
  const { subscribed } = await open(page, renderLiveDashboardHtml(state));
  const [socket] = await subscribed;
  await page.getByRole('button', { name: 'Open host' }).first().focus();
  await page.getByText('db-01', { exact: true }).first().selectText();

  const [web, ...others] = fleet.hosts;
  // Only one processor figure and the uptime errors change. The focused button and the selected
  // name must come through the redraw of their surroundings.
  const risen = { ...web!, golden: { ...web!.golden!, cpuPercent: 71 } };
  const uptime = fleet.uptime.map((status) => ({ ...status, lastError: 'No route to host' }));
  push(
    socket,
    stateOf({ fleet: { ...fleet, at: fleet.at + 1000, hosts: [risen, ...others], uptime }, extras }),
  );
  await page.locator('#fleet', { hasText: '71.0%' }).waitFor();
  await page.locator('#situation', { hasText: 'No route to host' }).waitFor();
  assert.deepEqual(await page.evaluate('[document.activeElement.textContent, String(getSelection())]'), [
    'Open host',
    'db-01',
  ]);

  // With the socket closed and the polls aborted, nothing new can arrive. The time shown must
  // remain that of the last push.
  await socket.close();
  const indicator = page.locator('#live-indicator');
  while ((await indicator.textContent()) !== 'STALE · updated 14:09:42 UTC') await page.clock.runFor(1000);
});

test('a page that is refused asks no more, since its address would be locked out for everybody there', async (t) => {
  const page = await newPage(t);
  await page.clock.install();
  let asked = 0;
  await page.route('**/dashboard/json?*', (route) => {
    asked++;
    return route.fulfill({ status: 401, json: { error: 'unauthorized' } });
  });
  // The outer await is for the subscription, the inner one for open itself.
  const [socket] = await (await open(page, renderLiveDashboardHtml(emptyFleet(1)))).subscribed;
  // Set after the first socket exists, so it takes only later connections. Code 1008 is the
  // WebSocket close code for a policy violation.
  await page.routeWebSocket(/./, (next) => {
    asked++;
    return next.close({ code: 1008 });
  });
  await socket.close();
  while (!(await page.getByText(/^REFUSED · updated/).isVisible())) await page.clock.runFor(1000);
  const askedBefore = asked;
  // Ten minutes of page time. Even one attempt a minute would add 10 requests and fail the check
  // below.
  await page.clock.runFor(600_000);
  assert.ok(asked - askedBefore < 10, 'only what was on its way');
});

test('a page whose socket stays silent asks for itself', async (t) => {
  const { url, observe } = await startObservedHost(t);
  const { incidentLedger } = observe();
  const page = await newPage(t);
  await page.clock.install();
  await page.goto(`${url}/dashboard`);
  // Waits for the page to be drawn before the incident exists, so the incident cannot be part of
  // the first HTML.
  await page.locator('#fleet > p').waitFor();
  incidentLedger.create({ title: 'Orders fail', source: 'test', severity: 'sev1' });
  while ((await page.locator('#headline').textContent()) !== '1 critical · Orders fail')
    await page.clock.runFor(5000);
});

for (const [colorScheme, width] of [
  ['dark', 1440],
  ['light', 390],
] as const) {
  test(`the static page is readable in ${colorScheme} at ${width} pixels`, async (t) => {
    const page = await newPage(t, { colorScheme, viewport: { width, height: 900 } });
    // 86400 seconds are a whole day, so the page does not refresh itself while it is examined.
    await open(page, renderDashboardHtml(stateOf(troubledFleet()), { refreshSeconds: 86400 }));
    const cells = (id: string) => page.locator(`${id} td`).allTextContents();
    // A row of this table has seven cells, so 7 to 14 is the second host. Values that are not
    // known appear as a dash.
    assert.deepEqual((await cells('#fleet')).slice(7, 14), [
      'db-01',
      '—',
      '7.3%',
      '53.8%',
      '61.0%',
      '—',
      '30.0d',
    ]);
    assert.deepEqual(await cells('section#slo tr.bad'), [
      'orders',
      '97.00%',
      '30.00x',
      '13%',
      'FAST-BURNING',
    ]);
    assert.deepEqual(await cells('section#capacity tr.bad'), ['web-01', '93.0%', '1.5 days']);
    assert.match(
      await page.locator('footer').innerText(),
      /3 hosts · 2 SLOs · 1 open incidents · auto-refresh 86400s$/,
    );
    // A scroll width equal to the window's means that nothing sticks out sideways, which matters
    // most at 390 pixels.
    assert.equal(await page.evaluate(() => document.documentElement.scrollWidth), width);
    assert.deepEqual(await seriousViolations(page), []);
  });
}
