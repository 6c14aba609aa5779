import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { OSC_PRECMD_PREFIX, OSC_PREEXEC_PREFIX } from '../shell/shellIntegrationMarkers.ts';

const BEGINS = `${OSC_PREEXEC_PREFIX}\x07`;
const prompt = (exitCode: number) => `${OSC_PRECMD_PREFIX};ec=${exitCode}\x07$ `;

/** A tab whose shell answers each piece of input as the test says. */
async function openTab(
  t: TestContext,
  answer: (keys: string) => string | undefined,
  firstOutput = prompt(0),
) {
  const backend = new ScriptedBackend();
  const service = createTerminalService({ backends: { serial: backend } });
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('tab'));
  const size = { cols: 80, rows: 24 };
  const device = { type: 'serial', path: '/dev/null', baudRate: 9600 } as const;
  await service.createTerminal({ ...device, ...size, id: 'tab', title: 'tab' });
  t.mock.method(backend, 'write', (_ptyId: string, keys: string) => {
    backend.written.push(keys);
    const output = answer(keys);
    if (output) setImmediate(() => backend.session.print(output));
  });
  backend.session.print(firstOutput);
  const run = async (command: string) => {
    const { stdoutDelta, exitCode } = await service.runCommandAndWait('tab', command);
    return [stdoutDelta, exitCode];
  };
  return { service, backend, run };
}

test('what somebody else runs right after a command does not lend it its exit code', async (t) => {
  const { run } = await openTab(t, (keys) =>
    keys === 'make\n' ? `make\r\n${BEGINS}failed\r\n${prompt(2)}ls\r\n${BEGINS}Makefile\r\n${prompt(0)}` : '',
  );
  assert.deepEqual(await run('make'), ['failed', 2]);
});

for (const [name, typed, shown, ...later] of [
  [
    'a line that the shell has yet to begin',
    ['cd\rls\r'],
    `cd\r\n${BEGINS}${prompt(0)}`,
    '',
    `ls\r\n${BEGINS}Makefile\r\n${prompt(0)}`,
  ],
  [
    'an empty line after the interrupt of a program',
    ['cat\r', '\x03', '\r'],
    `cat\r\n${BEGINS}`,
    `^C\r\n${prompt(130)}`,
    `\r\n${prompt(130)}`,
  ],
] as const) {
  test(`${name} does not lend a command its exit code`, async (t) => {
    const made = `make\r\n${BEGINS}failed\r\n${prompt(2)}`;
    let isSlow = true;
    const { service, backend, run } = await openTab(t, (keys) =>
      keys.trim() === 'make' && !isSlow ? made : '',
    );
    t.mock.timers.enable({ apis: ['setTimeout'] });
    service.write('tab', typed[0]);
    backend.session.print(shown);
    for (const keys of typed.slice(1)) service.write('tab', keys);
    let result: unknown;
    void run('make').then((ended) => {
      result = ended;
    });
    for (let halfSeconds = 0; !result; halfSeconds++) {
      await nextTurn();
      t.mock.timers.tick(500);
      if (halfSeconds === 1) backend.session.print(later[0]);
      if (halfSeconds !== 3) continue;
      isSlow = false;
      const isTyped = backend.written.some((keys) => keys.trim() === 'make');
      backend.session.print(later[1] + (isTyped ? made : ''));
    }
    assert.deepEqual(result, ['failed', 2]);
  });
}

test('a line that was typed before the first prompt does not lend a command its exit code', async (t) => {
  let unread = '';
  const answer = (keys: string) => {
    const output = unread + (keys === 'make\n' ? `make\r\n${BEGINS}failed\r\n${prompt(2)}` : '');
    unread = keys === 'ls\r' ? `ls\r\n${BEGINS}Makefile\r\n${prompt(0)}` : '';
    return output;
  };
  const { service, backend, run } = await openTab(t, answer, 'Welcome\r\n');
  service.write('tab', 'ls\r');
  backend.session.print(prompt(0));
  assert.deepEqual(await run('make'), ['failed', 2]);
});

test('a command waits for the prompt of a shell within the shell, which alone tells its end', async (t) => {
  const { service, backend, run } = await openTab(t, (keys) =>
    keys === 'date\n' ? 'date\r\ntoday\r\n$ ' : '',
  );
  service.write('tab', 'tmux\r');
  backend.session.print(`tmux\r\n\x1b[?2004l${BEGINS}\x1b[?2004h`);
  for (let turn = 0; turn < 5; turn++) await nextTurn();
  const result = run('date');
  for (let turn = 0; turn < 5; turn++) await nextTurn();
  backend.session.print('$ ');
  assert.deepEqual(await result, ['today', -1]);
});

test('the prompt after an empty line that somebody has sent is no success of the command', async (t) => {
  let count = 0;
  const { run } = await openTab(t, (keys) => {
    if (!keys.endsWith('\n')) return '';
    return ++count === 2 ? `\r\n${prompt(0)}` : `${BEGINS}ran\r\n${prompt(0)}`;
  });
  const exitCodes = [];
  for (const command of ['one', 'two', 'three']) exitCodes.push((await run(command))[1]);
  assert.deepEqual(exitCodes, [0, -1, 0]);
});

test('a command that was cancelled before it began has not succeeded', async (t) => {
  const { service, run } = await openTab(t, (keys) => {
    if (keys === 'make\n') setImmediate(() => service.interrupt('tab'));
    return keys === '\x03' ? `make^C\r\n${prompt(0)}` : '';
  });
  assert.equal((await run('make'))[1], -1);
});

test('an interrupt that has come too late costs the next command no letter', async (t) => {
  let isInterrupted = false;
  const { service, run } = await openTab(t, (keys) => {
    if (keys === '\x03') isInterrupted = true;
    if (!keys.endsWith('\n')) return '';
    // As bash does it, which notices the interrupt when it has read a line.
    const line = isInterrupted ? keys.slice(1) : keys;
    isInterrupted = false;
    return `${keys.trimEnd()}\r\n${BEGINS}ran ${line.trim()}\r\n${prompt(0)}`;
  });
  assert.deepEqual(await run('one'), ['ran one', 0]);
  service.interrupt('tab');
  assert.match(String(await run('two')), /ran two,0$/);
  assert.deepEqual(await run('three'), ['ran three', 0]);
});

test('a command never joins what somebody types while the line is cleared for it', async (t) => {
  let line = '';
  let hasTypedAgain = false;
  const { service, run } = await openTab(t, (keys) => {
    if (keys.endsWith('\n')) return `${BEGINS}ran ${line}${keys.trim()}\r\n${prompt(0)}`;
    line = keys === '\x03' ? '' : line + keys.replace('\x05\x15', '');
    if (keys !== '\x03') return keys;
    if (!hasTypedAgain) setImmediate(() => service.write('tab', 'rm -f '));
    hasTypedAgain = true;
    return `^C\r\n${prompt(130)}`;
  });
  service.write('tab', 'rm -r ');
  assert.match(String(await run('ls')), /ran ls,0$/);
});
