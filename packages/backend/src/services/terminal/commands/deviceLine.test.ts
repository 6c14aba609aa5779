import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { ScriptedSwitch, type SwitchHabits } from '@tovrel/testing/ScriptedSwitch.ts';

/** As makers have them: where a blank follows, it stands here. */
const PROMPTS = [
  ...['sw1#', 'sw1>', 'sw1(config-if)#', 'leaf1(config-if-Et1/1)#', 'RP/0/RP0/CPU0:ios(config)#', 'sw1# '],
  ...['<sw1>', '[sw1-Vlanif10]', '[~sw1]', 'HRP_M<FW1>', 'HRP_M[FW1]'],
  ...['(Aruba7010) #', '(Aruba7010) (config) #', '(Cisco Controller) >', '(UBNT EdgeSwitch) #'],
  ...['SSH@ICX7150-24 Switch#', '*A:sr1#', 'A:sr1>config>router#', 'ops@srx> ', '[admin@MikroTik] > '],
];

const PAGERS = [
  ...[' --More-- ', '--More--\r', '---- More ----', '---(more 45%)---', '<--- More --->', 'lines 1-23'],
  ...['-- [Q quit|D dump|down] ', 'Press any key to continue (Q to quit)', 'More: <space>,  Quit: q'],
  'CTRL+C ESC q Quit SPACE n Next Page ENTER Next Entry a All',
  // Of less, which many routers call.
  '(END)',
];

/** A serial line to a switch, of which nobody can say who has its keys. */
async function openSwitch(t: TestContext, habits: SwitchHabits) {
  const backend = new ScriptedBackend();
  const service = createTerminalService({ backends: { serial: backend } });
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('tab'));
  const device = { type: 'serial', path: '/dev/null', baudRate: 9600 } as const;
  await service.createTerminal({ ...device, id: 'tab', title: 'tab', cols: 80, rows: 24 });
  const end = new ScriptedSwitch(habits, (text) => setImmediate(() => backend.session.print(text)));
  t.mock.method(backend, 'write', (_ptyId: string, keys: string) => end.write(keys));
  const run = async (command: string) => {
    const options = { signal: AbortSignal.timeout(20_000) };
    return (await service.runCommandAndWait('tab', command, options)).stdoutDelta;
  };
  return { run, type: (keys: string) => service.write('tab', keys), lines: end.lines };
}

test("each maker's prompt ends a command, and what was asked is what the device is sent", async (t) => {
  const tryPrompt = async (prompt: string) => {
    const { run, lines } = await openSwitch(t, { prompt });
    // The first one finds a silent line.
    for (let round = 0; round < 2; round++) assert.equal(await run('show clock'), '12:00:00.123 UTC', prompt);
    assert.match(await run('show run | include (Vlan1|Vlan2)'), /^interface Vlan1\ninterface Vlan2$/, prompt);
    await run("description Joe's uplink\nshow clock");
    assert.deepEqual(lines.slice(-2), ["description Joe's uplink", 'show clock']);
    assert.match(await run('shw clock'), /% Invalid input/, prompt);
  };
  await Promise.all(PROMPTS.map(tryPrompt));
});

test('nothing is typed where a page waits for a key', async (t) => {
  const tryPager = async (pager: string) => {
    const { run, type, lines } = await openSwitch(t, { prompt: 'sw1#', pager });
    assert.match(await run('show run'), /^interface Vlan0\n(?:.*\n)*interface Vlan22\n/, pager);
    await assert.rejects(run('show clock'), /does not ask for a command/, pager);
    assert.deepEqual(lines, ['show run'], pager);
    type('q');
    assert.equal(await run('show clock'), '12:00:00.123 UTC', pager);
  };
  await Promise.all(PAGERS.map(tryPager));
});

test('a question of a device is told at once, and takes no command for its answer', async (t) => {
  for (const [command, question] of [
    ['reload', 'Proceed with reload? [confirm]'],
    ['enable', 'Password:'],
    ['copy running-config startup-config', 'Destination filename [startup-config]?'],
  ] as const) {
    const { run, type, lines } = await openSwitch(t, { prompt: 'sw1>' });
    assert.equal(await run(command), question);
    await assert.rejects(run('show clock'), /does not ask for a command/, command);
    assert.deepEqual(lines, [command]);
    type('\r');
    assert.equal(await run('show clock'), '12:00:00.123 UTC', command);
  }
});

test('a message that a device logs behind its prompt does not hide the end of a command', async (t) => {
  const { run } = await openSwitch(t, { prompt: 'sw1#' });
  await run('show clock');
  assert.equal(await run('end'), '');
  assert.equal(await run('show clock'), '12:00:00.123 UTC');
});
