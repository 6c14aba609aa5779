import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { ScriptedSwitch } from '@tovrel/testing/ScriptedSwitch.ts';

const PROMPTS = ['sw1#', 'sw1>', 'sw1(config-if)#', '<sw1>', '[sw1-Vlanif10]', 'sw1# '];

async function openSwitch(t: TestContext, prompt: string) {
  const backend = new ScriptedBackend();
  const service = createTerminalService({ backends: { serial: backend } });
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('tab'));
  const device = { type: 'serial', path: '/dev/null', baudRate: 9600 } as const;
  await service.createTerminal({ ...device, id: 'tab', title: 'tab', cols: 80, rows: 24 });
  const end = new ScriptedSwitch(prompt, (text) => setImmediate(() => backend.session.print(text)));
  t.mock.method(backend, 'write', (_ptyId: string, keys: string) => end.write(keys));
  const run = async (command: string) => {
    const options = { signal: AbortSignal.timeout(20_000) };
    return (await service.runCommandAndWait('tab', command, options)).stdoutDelta;
  };
  return { run, type: (keys: string) => service.write('tab', keys) };
}

test('a switch without a blank behind its prompt answers each command, and says where it waits for a key', async (t) => {
  const tryPrompt = async (prompt: string) => {
    const { run, type } = await openSwitch(t, prompt);
    // The first one finds a silent line.
    for (let round = 0; round < 2; round++) assert.equal(await run('show clock'), '12:00:00.123 UTC', prompt);
    assert.match(await run('show run'), /^interface Vlan0\n(?:.*\n)*interface Vlan22\n --More--/, prompt);
    await assert.rejects(run('show clock'), /does not ask for a command/, prompt);
    type('q');
    assert.equal(await run('show clock'), '12:00:00.123 UTC', prompt);
  };
  await Promise.all(PROMPTS.map(tryPrompt));
});
