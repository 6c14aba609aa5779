import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { SerialBackend } from './SerialBackend.ts';

await requirePrograms('socat');

const directory = mkdtempSync(join(tmpdir(), 'tovrel-serial-'));
after(() => rmSync(directory, { recursive: true }));

const backend = new SerialBackend();

/** A serial line whose far end is the given process's standard input and output. */
async function connectDevice(t: TestContext): Promise<{ path: string; device: ChildProcess }> {
  const path = join(directory, `tty-${Math.random()}`);
  const device = spawn('socat', ['-', `pty,raw,echo=0,link=${path}`], { stdio: ['pipe', 'pipe', 'inherit'] });
  t.after(() => device.kill());
  while (!existsSync(path)) await pause(10);
  return { path, device };
}

async function openTab(t: TestContext, path: string) {
  const id = await backend.spawn({
    type: 'serial',
    id: 's',
    title: 's',
    cols: 80,
    rows: 24,
    path,
    baudRate: 9600,
  });
  t.after(() => backend.kill(id));
  const exits: number[] = [];
  let output = '';
  let wake = () => {};
  backend.onData(id, (data) => {
    output += data;
    wake();
  });
  backend.onExit(id, (code) => {
    exits.push(code);
    wake();
  });
  const until = async (condition: () => boolean) => {
    while (!condition()) {
      await new Promise<void>((resolve) => {
        wake = resolve;
      });
    }
  };
  return { id, exits, until, output: () => output };
}

test('a serial tab exchanges text with its device, whole characters only', async (t) => {
  const { path, device } = await connectDevice(t);
  const tab = await openTab(t, path);
  assert.equal(backend.getInitializationState(tab.id), undefined);
  await tab.until(
    () => tab.output() === `\x1b[32m✔ Serial connection opened: ${path} @ 9600 baud.\x1b[0m\r\n`,
  );
  assert.equal(backend.getInitializationState(tab.id), 'ready');

  backend.write(tab.id, 'größe\r');
  assert.equal(String((await once(device.stdout!, 'data'))[0]), 'größe\r');

  device.stdin!.write(Buffer.from([0x3e, 0xe2, 0x9c]));
  await tab.until(() => tab.output().endsWith('>'));
  device.stdin!.write(Buffer.from([0x94]));
  await tab.until(() => tab.output().endsWith('>✔'));

  backend.kill(tab.id);
  assert.deepEqual(tab.exits, [0]);
  // The port is free again for the next tab.
  const next = await openTab(t, path);
  await next.until(() => next.output().includes('opened'));
  assert.deepEqual(tab.exits, [0]);
});

test('a line that ends says so, and reports its end once', async (t) => {
  const { path, device } = await connectDevice(t);
  const tab = await openTab(t, path);
  await tab.until(() => tab.output().includes('opened'));
  device.kill();
  await tab.until(() => tab.exits.length > 0);
  assert.match(tab.output(), /\r\n\x1b\[31m✘ Serial connection closed: /);
  backend.write(tab.id, 'nobody listens');
  backend.kill(tab.id);
  assert.deepEqual(tab.exits, [0]);
});

test('a port that cannot be opened says so in the tab', async (t) => {
  const tab = await openTab(t, join(directory, 'missing'));
  await tab.until(() => tab.exits.length > 0);
  assert.match(tab.output(), /^\x1b\[31m✘ Serial error: .*missing.*\x1b\[0m\r\n$/);
  assert.deepEqual([tab.exits, backend.getInitializationState(tab.id)], [[-1], 'failed']);
  assert.deepEqual([backend.sendBreak(tab.id), backend.setControlLines(tab.id, {})], [false, false]);
  backend.kill(tab.id);
  assert.equal(backend.getInitializationState(tab.id), undefined);
});

test('a control line that the port does not have is reported in the tab', async (t) => {
  const { path } = await connectDevice(t);
  const tab = await openTab(t, path);
  await tab.until(() => tab.output().includes('opened'));
  assert.equal(backend.setControlLines(tab.id, { dtr: false }), true);
  await tab.until(() => tab.output().includes('✘ set() failed: '));
  assert.equal(backend.sendBreak(tab.id, 1), true);
  await tab.until(() => tab.output().includes('✘ Break failed: '));
  assert.deepEqual(tab.exits, []);
});
