import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeSettingsService } from '../../../../adapters/node/NodeSettingsService.ts';
import { createNodeSettingsBackups } from '../../../../adapters/node/nodeSettingsBackups.ts';
import { commandPolicyOptions } from '../../../../command-policy/commandPolicyOptions.ts';
import { FileCommandPolicyStore } from '../../../../command-policy/FileCommandPolicyStore.ts';
import { AutomationManager } from '../../../automation/AutomationManager.ts';
import { ConnectionManager } from '../../../settings/ConnectionManager.ts';
import { automationTools } from './automation.ts';

test('the catalogue tools change what they are given and nothing else, and show no secret', async (t) => {
  const directory = temporaryDirectory(t);
  const settings = new NodeSettingsService(directory);
  const automationManager = new AutomationManager(settings);
  const { context, records } = createToolContext(createTerminalService(), {
    automationManager,
    connectionManager: new ConnectionManager(settings),
    commandPolicyService: {
      evaluate: async (command) => (command.startsWith('login') ? 'deny' : 'allow'),
      requestApproval: async () => true,
    },
  });
  const { id: playbookId } = automationManager.createPlaybook({
    name: 'p',
    params: [{ name: 'key', secret: true, defaultValue: 'hunter2' }],
    steps: [{ kind: 'command', command: 'login {{key}}' }],
  });
  const { id: guardedId } = automationManager.createPlaybook({
    name: 'guarded',
    steps: [
      { kind: 'command', command: 'cd /srv\nmake' },
      { kind: 'command', command: 'true', when: 'test -e standby' },
    ],
  });
  const regContent =
    '[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions\\a%20b]\r\n"HostName"="h"\r\n"ProxyPassword"="hunter2"';
  const trigger = { action: 'create', kind: 'webhook', playbookId, actionType: 'propose-change' };
  /** An id of "last" is the one that the latest answer named. */
  const calls: [keyof typeof automationTools, object, RegExp][] = [
    ['manage_device_memory', { action: 'upsert', host: 'h', role: 'db' }, /role=db/],
    [
      'manage_device_memory',
      { action: 'add_incident', host: 'h', incident: { summary: 's', ticketId: 'T' } },
      /^Recorded/,
    ],
    ['manage_device_memory', { action: 'upsert', host: 'h', standingInstructions: 'i' }, /role=db/],
    ['manage_device_memory', { action: 'get', host: 'h' }, /incidents \(1\):\n- \[.*\] s \(ticket: T\)$/],
    ['manage_group', { action: 'create', name: 'g', parentId: 'x' }, /^Created/],
    ['manage_group', { action: 'update', id: 'last', parentId: null }, /^Updated group "g"/],
    ['manage_script', { action: 'create', name: 's', command: 'login' }, /^Command blocked/],
    [
      'manage_template',
      { action: 'create', name: 't', body: '{{ a }}', variables: [{ name: 'a', defaultValue: '1' }] },
      /^Created/,
    ],
    ['manage_template', { action: 'version', id: 'last' }, /\(first version\)$/],
    [
      'manage_template',
      { action: 'version', id: 'last', values: { a: 2 } },
      /^Saved version 2[\s\S]*- 1\n\+ 2$/,
    ],
    [
      'manage_scheduled_task',
      { action: 'create', name: 't', cron: '* * * * *', playbookId },
      /login ••••••$/,
    ],
    [
      'manage_scheduled_task',
      { action: 'create', name: 't', cron: '* * * * *', command: 'true' },
      /^Created/,
    ],
    ['manage_scheduled_task', { action: 'update', id: 'last', cron: 'x' }, /^Invalid cron "x"/],
    [
      'manage_scheduled_task',
      { action: 'update', id: 'last', pausedUntil: '2031-01-01' },
      /^Updated task "t"\. Left as stored.*: pausedUntil\.$/,
    ],
    ['manage_scheduled_task', { action: 'drift' }, /never ran vs expected ≤1 min$/],
    [
      'manage_playbook',
      { action: 'create', name: 'q', steps: [{ kind: 'script' }] },
      /Step 1: script steps need a scriptId$/,
    ],
    [
      'manage_playbook',
      { action: 'update', id: guardedId, steps: [{ kind: 'command', command: 'cd /srv' }] },
      /^Could not update playbook: Step 1 .* has a command of 2 lines/,
    ],
    [
      'manage_playbook',
      { action: 'update', id: guardedId, steps: [{ kind: 'command', command: 'true' }] },
      /^Could not update playbook: Step 2 .* has when, which/,
    ],
    [
      'run_playbook',
      { name: ' P ', dryRun: true },
      /local:\/\/local[\s\S]*1\. \[command\] login \{\{key\}\}$/,
    ],
    [
      'manage_trigger',
      { ...trigger, name: 'a' },
      /^Created trigger "a" \S+ \[webhook\] → propose-change \S+$/,
    ],
    ['manage_trigger', { ...trigger, name: 'b' }, /^Created/],
    ['manage_trigger', { action: 'update', id: 'b', name: 'A' }, /^Another trigger/],
    ['manage_trigger', { ...trigger, name: 'd', kind: 'schedule' }, /cannot fire yet: it lacks a cron/],
    [
      'manage_trigger',
      { ...trigger, name: 'e', kind: 'pattern', match: 'DOWN', scopeHosts: ['web-01'] },
      /cannot fire yet: scopeHosts takes the ids of tabs/,
    ],
    [
      'manage_trigger',
      { ...trigger, name: 'f', kind: 'threshold', metric: 'loadAvg1', op: 'gt', value: 9 },
      /But this server samples no machines/,
    ],
    [
      'manage_trigger',
      { action: 'create', kind: 'webhook', name: 'c', playbookId: 'later' },
      /^Created .* But there is no playbook "later"\.$/,
    ],
    ['manage_playbook', { action: 'update', id: playbookId, name: 'Later' }, /^Command blocked/],
    ['manage_playbook', { action: 'update', id: playbookId, name: 'other' }, /^Updated/],
    [
      'manage_scheduled_task',
      { action: 'create', name: 'z', cron: '0 2 * * *', command: 'true', timezone: 'Berlin' },
      /^Invalid timezone "Berlin"/,
    ],
    ['import_putty', { regContent }, /^Imported 1 .* Imported: a b\./],
    ['import_putty', { regContent }, /^Imported 0 .*1 skipped/],
  ];
  let lastId: string | undefined;
  for (const [name, args, expected] of calls) {
    const tool = automationTools[name]!;
    const answer = await tool.run(
      tool.schema.parse('id' in args && args.id === 'last' ? { ...args, id: lastId } : args),
      context,
    );
    assert.match(answer, expected);
    lastId = /id=([\w-]+)/.exec(answer)?.[1] ?? lastId;
  }
  assert.equal(records.events.length, calls.length);
  assert.doesNotMatch(JSON.stringify(records.events), /hunter2/);

  createNodeSettingsBackups(settings, () => {});
  automationManager.createGroup('real change');
  automationManager.markPlaybookRun(playbookId);
  const triggers = automationManager.listTriggers();
  automationManager.markTriggersFired(triggers.map((trigger) => ({ ...trigger, lastFiredAt: 1 })));
  assert.equal(readdirSync(join(directory, 'backups')).length, 1);
});

test('the policy reads what playbooks and tasks run as the machines in their scope do', async (t) => {
  const directory = temporaryDirectory(t);
  const store = new FileCommandPolicyStore(commandPolicyOptions('headless', directory));
  await store.setLists({ allowlist: ['Get-Process *'], denylist: ['Remove-Item *-Recurse*'], asklist: [] });
  const windows = { host: 'h', port: 5985, username: 'u', password: 'p', transport: 'psrp' } as const;
  const { context } = createToolContext(createTerminalService(), {
    automationManager: new AutomationManager(new NodeSettingsService(directory)),
    savedWinrmConnections: [{ ...windows, id: 'w', name: 'dc' }],
    commandPolicyMode: 'safe',
    commandPolicyService: {
      evaluate: (...question) => store.evaluate(...question),
      requestApproval: async () => false,
    },
  });
  const cases: [command: string, answer: RegExp][] = [
    ['$all = Get-Process -Id {{id}}; if ($all) { gps }', /^Created/],
    ['Get-Process; rm x -r', /^Command blocked by policy: rm x -r$/],
  ];
  for (const [command, answer] of cases) {
    const create = { action: 'create', name: command, targets: ['dc'] };
    for (const [tool, args] of [
      ['manage_playbook', { ...create, steps: [{ kind: 'command', command }] }],
      ['manage_scheduled_task', { ...create, cron: '0 2 * * *', command }],
    ] as const) {
      const { schema, run } = automationTools[tool]!;
      assert.match(await run(schema.parse(args), context), answer);
    }
  }
});

test('a playbook does not begin when its run was stopped while the policy judged it', async (t) => {
  const automationManager = new AutomationManager(new NodeSettingsService(temporaryDirectory(t)));
  automationManager.createPlaybook({ name: 'p', steps: [{ kind: 'command', command: 'true' }] });
  const stop = new AbortController();
  const { context } = createToolContext(createTerminalService(), {
    automationManager,
    signal: stop.signal,
    commandPolicyService: {
      async evaluate() {
        stop.abort();
        return 'allow';
      },
      requestApproval: async () => true,
    },
  });
  await assert.rejects(automationTools.run_playbook!.run({ name: 'p' }, context), { name: 'AbortError' });
});

test('a playbook stands in the chat from its beginning, since a stop of the agent leaves it running', async (t) => {
  const automationManager = new AutomationManager(new NodeSettingsService(temporaryDirectory(t)));
  automationManager.createPlaybook({ name: 'p', steps: [{ kind: 'command', command: 'true' }] });
  const { terminalService } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService, { automationManager });
  const run = automationTools.run_playbook!.run({ name: 'p' }, context);
  await records.until(({ events }) => events.length > 0);
  assert.match(JSON.stringify(records.events), /^\[{"type":"sub_tool_started",.*"Playbook: p"/);
  assert.match(await run, /completed OK/);
  assert.deepEqual(
    records.events.map(({ type }) => type),
    ['sub_tool_started', 'tool_call'],
  );
});

test('whoever is asked about an automation reads what it would run and on which machines', async (t) => {
  const automationManager = new AutomationManager(new NodeSettingsService(temporaryDirectory(t)));
  automationManager.createPlaybook({
    name: 'p',
    tags: ['web'],
    params: [{ name: 'key', secret: true }, { name: 'user' }],
    steps: [{ kind: 'command', command: `login "as '{{key}}'" {{user}}` }],
  });
  const connection = (name: string, tags: string[]) => ({
    ...{ id: name, name, tags, host: name, port: 22, username: 'ops' },
    authMethod: 'password' as const,
  });
  const asked: string[] = [];
  const { context } = createToolContext(createTerminalService(), {
    automationManager,
    savedSshConnections: [connection('web-01', ['web']), connection('web-02', ['web']), connection('db', [])],
    commandPolicyService: {
      evaluate: async () => 'ask',
      async requestApproval({ command, tabName }) {
        asked.push(`${tabName}: ${command}`);
        return false;
      },
    },
  });
  const { run_playbook, manage_scheduled_task } = automationTools;
  for (const [key, user] of [
    ['a; b', 'ann'],
    ["'; drop table", 'ann'],
    ['reboot', 'ann; reboot'],
  ] as const) {
    const answer = await run_playbook!.run({ name: 'p', paramValues: { key, user } }, context);
    // The chat keeps it.
    assert.doesNotMatch(JSON.stringify(answer), new RegExp(`as '${key}`));
  }
  const task = { action: 'create', name: 't', cron: '0 4 * * *' };
  for (const work of [
    { command: 'w' },
    { command: 'w', targets: ['db'] },
    { playbookId: 'p', targets: ['db'] },
  ])
    await manage_scheduled_task!.run({ ...task, ...work }, context);
  assert.deepEqual(asked, [
    `web-01, web-02: login "as '••••••'" ann`,
    // No command can hide in the value of a secret, nor behind one that says the same.
    `web-01, web-02: login "as ''; drop table'" ann`,
    `web-01, web-02: login "as 'reboot'" ann; reboot`,
    'this machine: w',
    'db: w',
    `web-01, web-02: login "as '{{key}}'" {{user}}`,
  ]);
});
