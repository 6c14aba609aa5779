/*
 * Drives the escalation service with a clock held in a variable, so time passes only when a test
 * sets it. The first two tests use fake or absent channels to check the levels, the limit and the
 * clock. The last sends through channels built from settings to a local HTTP server and checks
 * that one bad receiver neither delays the others nor leaks its address.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import type { PagingChannelSettings } from '@tovrel/shared/settings/settings.ts';
import { SecretsVault } from '../secrets/SecretsVault.ts';
import { EscalationService } from './EscalationService.ts';
import { refreshOncallChannels } from './refreshOncallChannels.ts';

const INPUT = { incidentId: 'inc', policyId: 'p', title: 'Down', severity: 'sev1' };
const level = (...channels: string[]) => ({
  ackTimeoutMs: 10,
  targets: channels.map((channel) => ({ channel })),
});

test('a page climbs one level a tick, then repeats or expires, unless it is acknowledged', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  for (const repeat of [false, true]) {
    let now = 0;
    const sent: number[] = [];
    // Records the level index of each send. `push` returns the new length, which as a text serves
    // as an answer that does not begin with `skipped`.
    const send = async (_target: unknown, _page: unknown, index: number) => String(sent.push(index));
    const oncall = new EscalationService({ now: () => now, limit: 2, channels: [{ name: 'c', send }] });
    oncall.registerPolicy({ id: 'p', repeat, levels: [level('missing', 'c'), level('c')] });
    const page = await oncall.page(INPUT);
    const acknowledged = oncall.acknowledge((await oncall.page(INPUT)).id, 'ann');
    // Assigns the outer `now`. At 9 the 10 ms are not over; at 1000 the page moves one level only,
    // however late; at 1010 it goes back to level 0 or expires. The ticks run in pairs to show
    // that overlapping ones send nothing twice.
    for (now of [9, 1000, 1010]) await Promise.all([oncall.tick(), oncall.tick()]);
    assert.deepEqual([page.status, sent], repeat ? ['open', [0, 0, 1, 0]] : ['expired', [0, 0, 1]]);
    // `untold` starts afresh at each level. The repeating page is back on level 0, which names
    // `missing`, while the expired one last notified level 1.
    assert.deepEqual(page.untold, repeat ? ['"missing": no paging channel of this name is enabled'] : []);
    assert.equal(acknowledged.levelIndex, 0);

    oncall.resolve(acknowledged.id);
    const newest = await oncall.page(INPUT);
    // The limit of 2 makes the new page push one out, the oldest resolved or expired. With
    // `repeat` the first page is still open, so the resolved one goes; otherwise the first has
    // expired and goes itself.
    assert.deepEqual(oncall.pagesForIncident('inc'), [repeat ? page : acknowledged, newest]);
  }
  assert.match(warn.mock.calls[0]!.arguments.join(), /"Down" did not go out by "missing": no paging channel/);
});

test('a page escalates after the clock has been set back', async () => {
  let now = 86_400_000;
  const oncall = new EscalationService({ now: () => now });
  oncall.registerPolicy({ id: 'p', levels: [level('c'), level('c')] });
  const page = await oncall.page(INPUT);
  // A whole day backwards: the distance counts and not the sign, so the 10 ms are over. Channel
  // `c` does not exist, which is only warned about and stops no escalation.
  now = 0;
  assert.deepEqual([await oncall.tick(), page.levelIndex], [[page], 1]);
});

test('receivers that hang, refuse or fail hold up no other, and the failure keeps the address secret', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const hanging: ServerResponse[] = [];
  const arrived: string[] = [];
  const server = createServer((request, response) => {
    arrived.push(request.url!);
    // Held back until the third request of a round. Three of the receivers reach this server,
    // `hangs`, `fails` and `works`; the refused and the garbled address never do.
    if (request.url === '/hangs') hanging.push(response);
    else if (request.url === '/works') response.end();
    else response.writeHead(500).end(`Cannot POST ${request.url}`);
    // Only once all have been asked: a service that waited for the first would never get here.
    if (arrived.length % 3 === 0) for (const waiting of hanging.splice(0)) waiting.end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const urls = {
    hangs: `${base}/hangs`,
    fails: `${base}/T0KEN`,
    refuses: 'http://127.0.0.1:2/T0KEN',
    garbled: 'T0KEN',
    works: `${base}/works`,
  };
  const pagingChannels = Object.entries(urls).map(
    ([name, webhookUrl]): PagingChannelSettings => ({
      id: name,
      name,
      type: 'webhook',
      enabled: true,
      webhookUrl,
    }),
  );
  // `gated` reuses the hanging address, so a send that its severity should have stopped would show
  // in the count of arrivals. The vault below is empty, so `locked` finds no secret.
  pagingChannels.push(
    { ...pagingChannels[0]!, name: 'gated', minSeverity: 'warning' },
    { id: 'locked', name: 'locked', type: 'slack', enabled: true, secretRef: 'hook' },
  );
  let now = 0;
  const oncall = new EscalationService({ now: () => now });
  refreshOncallChannels(oncall, {
    vault: new SecretsVault(),
    log: () => {},
    getSettings: () => ({ oncall: { pagingChannels } }),
  });
  oncall.registerPolicy({ id: 'p', levels: [level(...oncall.listChannels()), level('garbled', 'works')] });

  for (const severity of ['sev1', undefined]) {
    // Several targets fail, but the call rejects with the first in the order of the targets, which
    // is `fails`.
    await assert.rejects(oncall.page({ ...INPUT, severity }), {
      message: 'webhook page 500: Cannot POST [REDACTED]',
    });
  }
  // Two pages with three arrivals each. The `splice` also empties the list for the tick that
  // follows.
  assert.equal(arrived.splice(0).length, 6);
  now = 10;
  await assert.rejects(oncall.tick(), ({ message }: Error) => !message.includes('T0KEN'));
  // Both pages have moved to level 1, where `garbled` fails before any request and `works` is
  // still reached.
  assert.deepEqual(arrived, ['/works', '/works']);
  const told = warn.mock.calls.map(({ arguments: [line] }) => String(line)).join('\n');
  for (const name of ['fails', 'refuses', 'garbled', 'gated', 'locked'])
    assert.ok(told.includes(`by "${name}": `), told);
  assert.match(told, /by "locked": skipped: url\/secret unavailable/);
  assert.doesNotMatch(told, /T0KEN/);
});
