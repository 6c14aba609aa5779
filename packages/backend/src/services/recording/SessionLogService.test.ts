import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, rmdirSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SessionLogService } from './SessionLogService.ts';

function create(t: TestContext, patternTimeLimitMs?: number) {
  const logDir = join(temporaryDirectory(t), 'logs');
  const logs = new SessionLogService({ logDir, patternTimeLimitMs });
  const addSpan = (id: string, text: string) => {
    logs.start(id, { title: `Host ${id}`, type: 'ssh' });
    logs.write(id, text);
    logs.stop(id);
  };
  return { logs, logDir, addSpan };
}

test('spans of one id share a private file, and no id becomes another path', async (t) => {
  const { logs, logDir, addSpan } = create(t);
  for (const id of ['', '.', '..', '../out', 'a\\b', '__proto__']) addSpan(id, 'first ');
  const [first] = logs.list();
  addSpan('__proto__', '二');
  assert.deepEqual(
    logs.list().map(({ startedAt, bytes }) => [startedAt, bytes]),
    [[first?.startedAt, 3]],
  );
  assert.equal(logs.read('__proto__'), 'first 二');
  assert.deepEqual(await logs.readEnds('__proto__', 2), { head: 'fi', tail: ' 二', length: 7 });
  const modes = ['.', ...readdirSync(logDir)].map((name) => statSync(join(logDir, name)).mode & 0o777);
  assert.deepEqual(modes, [0o700, 0o600, 0o600]);
  logs.delete('__proto__');
  assert.deepEqual([logs.list(), readdirSync(logDir)], [[], ['index.json']]);
});

test('a search in pieces finds what a search of the whole text finds', async (t) => {
  const { logs, addSpan } = create(t);
  const isHit = (n: number) => n % 4001 < 2 || n === 29_999;
  const lines = Array.from(
    { length: 30_000 },
    (_, n) => `${n} 汉字 ${isHit(n) ? 'Érror (' : 'x'.repeat(n % 70)}`,
  );
  addSpan('a', lines.map((line) => `\x1b[31m${line}\r`).join('\n'));
  const expected = lines.flatMap((text, n) =>
    isHit(n) ? [[n + 1, text, lines.slice(Math.max(0, n - 3), n), lines.slice(n + 1, n + 4)]] : [],
  );
  const cases = [
    ['érror', false, 50],
    ['érr?or', true, 50],
    ['^.*érror \\($', true, 50],
    ['érror (', true, 3],
  ] as const;
  for (const [query, regex, maxMatches] of cases) {
    const { matches } = await logs.search(query, {
      regex,
      maxMatches,
      contextLines: 3,
      host: 'HOST',
      since: '?',
    });
    assert.deepEqual(
      matches.map(({ line, text, contextBefore, contextAfter }) => [line, text, contextBefore, contextAfter]),
      expected.slice(0, maxMatches),
    );
  }
  assert.equal((await logs.search('érror', { caseSensitive: true })).totalMatches, 0);
  assert.equal((await logs.search('érror', { until: '2001-01-01' })).sessionsSearched, 0);
  assert.equal((await logs.search('  ')).sessionsSearched, 0);
});

test('a text is found across the colours within it', async (t) => {
  const { logs, addSpan } = create(t);
  addSpan('a', 'first\r\n\x1b[31mERROR\x1b[0m: disk full\r\nlast\r\n');
  const { matches } = await logs.search('error: disk');
  assert.deepEqual(
    matches.map(({ line, text }) => [line, text]),
    [[2, 'ERROR: disk full']],
  );
});

test('a pattern that would run for ages is cut off', async (t) => {
  const { logs, addSpan } = create(t, 300);
  addSpan('a', 'a'.repeat(100));
  assert.equal((await logs.search('(a+)+b', { regex: true })).isCutOff, true);
});

test('a full disk costs one warning, and the log goes on when there is room again', (t) => {
  const { logs, logDir } = create(t);
  const warn = t.mock.method(console, 'warn', () => {});
  const path = join(logDir, 'a.log');
  symlinkSync('/dev/full', path);
  logs.start('a', { title: 'a', type: 'local' });
  logs.write('a', 'one');
  logs.write('a', 'zwei');
  rmSync(path);
  logs.write('a', 'three');
  logs.stopAll();
  assert.equal(warn.mock.callCount(), 1);
  assert.equal(logs.read('a'), '\r\n[7 bytes could not be logged]\r\nthree');
  assert.equal(logs.list()[0]?.bytes, statSync(path).size);
});

test('the log of a host that was killed is found after the next start', async (t) => {
  const { logs, logDir } = create(t);
  logs.start('a', { title: 'db', type: 'ssh' });
  logs.write('a', 'last words');
  assert.deepEqual(logs.list(), []);
  const next = new SessionLogService({ logDir });
  const [found] = (await next.search('last words', { host: 'db' })).matches;
  assert.deepEqual([found?.sessionId, found?.type], ['a', 'ssh']);
  next.start('a', { title: 'db', type: 'ssh' });
  assert.deepEqual(
    next.list().map(({ bytes, endedAt }) => [bytes, endedAt]),
    [[10, statSync(join(logDir, 'a.log')).mtime.toISOString()]],
  );
});

test('a log whose end could not be noted is listed as soon as that works again', (t) => {
  const { logs, logDir, addSpan } = create(t);
  const indexPath = join(logDir, 'index.json');
  mkdirSync(indexPath);
  for (const id of ['lost', 'kept']) assert.throws(() => addSpan(id, 'x'), /index\.json/);
  rmdirSync(indexPath);
  logs.delete('lost');
  logs.stopAll();
  assert.deepEqual(
    logs.list().map(({ sessionId, bytes }) => [sessionId, bytes]),
    [['kept', 1]],
  );
});

test("a real tab's log holds its output and none of the shell's markers", async (t) => {
  const { logs } = create(t);
  const { terminalService, tab } = await openBashTab(t);
  terminalService.setSessionLogger(logs);
  await terminalService.runCommandAndWait(tab.id, 'echo $((6 * 7))-done');
  terminalService.kill(tab.id);
  assert.match(logs.read(tab.id), /42-done/);
  assert.doesNotMatch(logs.read(tab.id), /\x1b\][^\x07]*korvash/i);
  assert.equal(logs.list()[0]?.bytes, Buffer.byteLength(logs.read(tab.id)));
});

test('machines whose tabs have had one id have logs of their own', async (t) => {
  const { logs } = create(t);
  const backend = new ScriptedBackend();
  const terminals = createTerminalService({ backends: { ssh: backend } });
  terminals.setSessionLogger(logs);
  for (const host of ['db', 'web', 'db']) {
    const login = { host, port: 22, username: 'ops', authMethod: 'password' } as const;
    const tab = await terminals.createTerminal({
      type: 'ssh',
      id: 'ssh-1',
      title: host,
      cols: 80,
      rows: 24,
      ...login,
    });
    backend.session.print(`on ${host}\r\n`);
    terminals.kill(tab.id);
  }
  const { matches } = await logs.search('on ', { host: 'db' });
  assert.deepEqual(
    matches.map(({ text }) => text),
    ['on db', 'on db'],
  );
  assert.deepEqual(
    logs
      .list()
      .map(({ sessionId, title }) => [sessionId, title])
      .sort(),
    [
      ['ssh-1', 'db'],
      ['ssh-1.2', 'web'],
    ],
  );
});
