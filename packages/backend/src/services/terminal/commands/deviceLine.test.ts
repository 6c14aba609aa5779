import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { ScriptedSwitch } from '@tovrel/testing/ScriptedSwitch.ts';

for (const prompt of ['sw1#', 'sw1>', 'sw1(config-if)#', '<sw1>', '[sw1-Vlanif10]', 'sw1# ']) {
  test(`a switch that prompts with "${prompt}" answers each command, and says where it waits for a key`, async (t) => {
    const backend = new ScriptedBackend();
    const service = createTerminalService({ backends: { serial: backend } });
    service.setRawEventPublisher(() => {});
    t.after(() => service.kill('tab'));
    const device = { type: 'serial', path: '/dev/null', baudRate: 9600 } as const;
    await service.createTerminal({ ...device, id: 'tab', title: 'tab', cols: 80, rows: 24 });
    const end = new ScriptedSwitch(prompt, (text) => setImmediate(() => backend.session.print(text)));
    t.mock.method(backend, 'write', (_ptyId: string, keys: string) => end.write(keys));
    const run = (command: string) =>
      service.runCommandAndWait('tab', command, { signal: AbortSignal.timeout(20_000) });

    for (let round = 0; round < 2; round++) {
      assert.equal((await run('show clock')).stdoutDelta, '12:00:00.123 UTC');
    }
    const { stdoutDelta } = await run('show run');
    assert.match(stdoutDelta, /^interface Vlan0\n(?:.*\n)*interface Vlan22\n --More--/);
    await assert.rejects(run('show clock'), /does not ask for a command/);
    service.write('tab', 'q');
    assert.equal((await run('show clock')).stdoutDelta, '12:00:00.123 UTC');
  });
}
