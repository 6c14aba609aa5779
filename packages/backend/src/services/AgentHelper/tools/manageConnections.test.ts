import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeSettingsService } from '../../../adapters/node/NodeSettingsService.ts';
import { ConnectionManager } from '../../settings/ConnectionManager.ts';
import { toolImplementations } from '../toolImplementations.ts';

const SSH = { name: 'web', host: 'h', username: 'u' };
const WINRM = { name: 'web', host: 'w', username: 'admin', password: 'hidden' };

function open(t: TestContext, connections: SettingsPatch['connections'] = {}) {
  const settings = new NodeSettingsService(temporaryDirectory(t));
  settings.setSettings({ connections });
  const connectionManager = new ConnectionManager({
    getSettings: () => settings.getSettings(),
    setSettings: (patch) => settings.setSettings(patch),
  });
  const { context, records } = createToolContext(createTerminalService(), { connectionManager });
  /** Calls a tool as the runtime does, with arguments as a model gives them. */
  const manage = async (kind: 'ssh' | 'winrm' | 'serial', args: Record<string, unknown>) => {
    const tool = toolImplementations[`manage_${kind}_connection`]!;
    return tool.run(tool.schema.parse(args), context);
  };
  return { manage, records, saved: () => settings.getSettings().connections };
}

test('a new connection gets what it lacks, and its secrets are told to nobody', async (t) => {
  const { manage, records, saved } = open(t);
  const secrets = { password: 'hidden', privateKey: 'hidden', passphrase: 'hidden' };
  const answer = await manage('ssh', {
    action: 'create',
    connection: { ...SSH, ...secrets, algorithmsPreset: 'cisco', termType: 'vt100' },
  });
  const [entry] = saved().ssh;
  assert.equal(
    answer,
    `Created saved SSH connection: web (id=${entry?.id}, u@h:22, auth=password, preset=cisco, TERM=vt100). ` +
      'You can now open a terminal tab for it with open_terminal_tab using Name "web".',
  );
  assert.equal(entry?.passphrase, 'hidden');

  await manage('winrm', { action: 'create', connection: { ...WINRM, port: 5986, domain: 'CORP' } });
  await manage('serial', {
    action: 'create',
    connection: { name: 'console', path: '/dev/x', dataBits: '7' },
  });
  assert.match(await manage('winrm', { action: 'list' }), /\(id=winrm-\S+, CORP\\admin@w:5986 psrp\)$/);
  const { id, ...console } = saved().serial[0]!;
  assert.deepEqual(console, { name: 'console', path: '/dev/x', baudRate: 9600, dataBits: 7, stopBits: 1 });
  assert.equal(
    await manage('serial', { action: 'delete', id }),
    `Deleted saved serial connection id="${id}".`,
  );

  assert.equal(records.events.length, 5);
  assert.doesNotMatch(JSON.stringify(records.events), /hidden|passphrase/);
  assert.match(JSON.stringify(records.events[0]), /vt100/);
});

test('an update changes only what it names', async (t) => {
  const jumpHost = { host: 'j', port: 22, username: 'j', authMethod: 'password' as const };
  const ssh = { id: 'a', ...SSH, port: 2222, authMethod: 'privateKey' as const, privateKey: 'k', jumpHost };
  const serial = { id: 's', name: 's', path: '/dev/x', baudRate: 115_200, dataBits: 7 as const };
  const { manage, saved } = open(t, { ssh: [ssh], serial: [serial] });

  const connection = { notes: 'new' };
  await manage('ssh', { action: 'update', id: 'a', connection });
  await manage('serial', { action: 'update', id: 's', connection });
  assert.deepEqual(saved().ssh, [{ ...ssh, notes: 'new' }]);
  assert.deepEqual(saved().serial, [{ ...serial, stopBits: 1, notes: 'new' }]);
  await assert.rejects(manage('ssh', { action: 'update', id: 'a', connection: { port: 0 } }));
  await assert.rejects(manage('ssh', { action: 'create', connection: { name: 'n', host: 'h' } }), /username/);
});

test('what cannot be done is refused, and changes nothing', async (t) => {
  const ssh = [{ id: 'a', ...SSH, port: 22, authMethod: 'password' as const }];
  const { manage, saved } = open(t, { ssh });
  const before = saved();
  const cases: [kind: 'ssh' | 'winrm' | 'serial', args: Record<string, unknown>, answer: string][] = [
    ['serial', { action: 'list' }, 'No saved serial connections configured. Use action="create" to add one.'],
    ['ssh', { action: 'create' }, 'create requires a `connection` object with name, host, and username.'],
    [
      'ssh',
      { action: 'create', connection: SSH },
      'A saved connection named "web" already exists. Choose a unique name or use action="update".',
    ],
    ['ssh', { action: 'update' }, 'update requires an `id` of the connection to modify.'],
    [
      'ssh',
      { action: 'update', id: 'a' },
      'update requires a `connection` object with the fields to change.',
    ],
    [
      'winrm',
      { action: 'update', id: 'a', connection: {} },
      'No saved WinRM connection with id "a". Use action="list" to see valid ids.',
    ],
    ['winrm', { action: 'delete' }, 'delete requires an `id`.'],
    ['ssh', { action: 'delete', id: 'web' }, 'No saved SSH connection with id="web" (nothing deleted).'],
  ];
  for (const [kind, args, answer] of cases) assert.equal(await manage(kind, args), answer);
  assert.equal(saved(), before);
});
