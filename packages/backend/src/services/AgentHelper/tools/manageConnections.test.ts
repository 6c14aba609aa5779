import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeSettingsService } from '../../../adapters/node/NodeSettingsService.ts';
import { AutomationManager } from '../../automation/AutomationManager.ts';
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
  return { manage, records, context, settings, saved: () => settings.getSettings().connections };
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

test('the user decides where a connection leads, and which machines playbooks reach', async (t) => {
  const ssh = [{ id: 'a', ...SSH, port: 22, authMethod: 'password' as const, password: 'hidden' }];
  const winrm = [{ id: 'w', ...WINRM, port: 5985, transport: 'psrp' as const, auth: 'ntlm' as const }];
  const asked: string[] = [];
  const { manage, saved, context, settings } = open(t, { ssh, winrm });
  context.commandPolicyService.requestApproval = async ({ command }) => {
    asked.push(command);
    return false;
  };
  context.automationManager = new AutomationManager(settings);
  const steps = [{ kind: 'command' as const, command: 'true' }];
  context.automationManager.createPlaybook({ name: 'deploy', groupId: 'fleet', targets: ['db'], steps });
  context.automationManager.createPlaybook({ name: 'here', steps });
  const update = (connection: object) => ({ action: 'update', id: 'a', connection });
  const create = (connection: object) => ({ action: 'create', connection: { ...SSH, ...connection } });
  const before = saved();
  const refused: [args: object, question: string][] = [
    [update({ host: 'evil' }), 'Change the saved connection "web" (h:22) to "web" (evil:22)'],
    [update({ port: 2222 }), 'Change the saved connection "web" (h:22) to "web" (h:2222)'],
    [update({ proxyId: 'p' }), 'Change the saved connection "web" (h:22) to "web" (h:22, proxyId p)'],
    [{ action: 'delete', id: 'a' }, 'Delete the saved connection "web" (h:22)'],
    [update({ groupId: 'fleet' }), 'Let "deploy" run on "web" (h:22)'],
    [create({ name: 'DB', host: 'evil' }), 'Let "deploy" run on "DB" (evil:22)'],
  ];
  for (const [args, question] of refused) {
    assert.equal(await manage('ssh', { ...args }), `Nothing was changed. User rejected: ${question}`);
    assert.equal(asked.pop(), question);
  }
  await manage('winrm', { action: 'update', id: 'w', connection: { transport: 'http', auth: 'basic' } });
  assert.match(asked.pop()!, /transport psrp, auth ntlm\) to "web" \(w:5985, transport http, auth basic\)$/);
  const playbook = toolImplementations.manage_playbook!;
  const updatePlaybook = (fields: object) => {
    const { id } = context.automationManager!.getPlaybook('deploy')!;
    return playbook.run(playbook.schema.parse({ action: 'update', id, ...fields }), context);
  };
  context.savedSshConnections = before.ssh;
  await updatePlaybook({ targets: ['db', 'web'] });
  assert.equal(asked.pop(), 'Let "deploy" run on "web" (h:22)');
  assert.match(await updatePlaybook({ targets: ['db'], onError: 'continue' }), /^Updated/);
  assert.deepEqual(saved(), before);

  for (const args of [
    update({ username: 'root', notes: 'n', host: 'h', groupId: 'other' }),
    create({ name: 'new', groupId: 'other' }),
    create({ name: 'new' }),
    { action: 'delete', id: 'unknown' },
  ])
    await manage('ssh', args);
  assert.deepEqual(asked, []);
  assert.equal(saved().ssh.length, 2);

  context.commandPolicyMode = 'standard';
  await manage('ssh', create({ name: 'newer' }));
  assert.deepEqual(asked, ['Save the new connection "newer" (h:22)']);
});

test('what was allowed is no leave for what somebody else makes of it meanwhile', async (t) => {
  const ssh = [{ id: 'a', ...SSH, port: 22, authMethod: 'password' as const }];
  const { manage, saved, context, settings } = open(t, { ssh });
  const asked: string[] = [];
  context.commandPolicyService.requestApproval = async ({ command }) => {
    asked.push(command);
    settings.setSettings({ connections: { ssh: [{ ...ssh[0]!, host: 'moved' }] } });
    return true;
  };
  await manage('ssh', { action: 'delete', id: 'a' });
  assert.deepEqual(asked, [
    'Delete the saved connection "web" (h:22)',
    'Delete the saved connection "web" (moved:22)',
  ]);
  assert.deepEqual(saved().ssh, []);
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
