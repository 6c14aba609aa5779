import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BUILTIN_TOOL_INFO } from '../AgentHelper/catalogue/builtInToolInfo.ts';
import { deepMerge } from './deepMerge.ts';
import { migrateBackendSettings } from './migrateBackendSettings.ts';

const model = (id: string, more: object = {}) => ({
  id,
  name: id,
  model: `${id}-large`,
  apiKey: 'k',
  baseUrl: 'u',
  ...more,
});

/** The document after `patch` has been laid over a document made of `stored`. */
function change(stored: object, patch: unknown) {
  return migrateBackendSettings(deepMerge(migrateBackendSettings(stored), patch));
}

test('an empty document becomes the defaults', () => {
  const settings = migrateBackendSettings(undefined);
  assert.equal(settings.schemaVersion, 5);
  assert.equal(Object.keys(settings).length, 28);
  assert.deepEqual(
    [settings.model, settings.baseUrl, settings.apiKey, settings.commandPolicyMode],
    ['', '', '', 'smart'],
  );
  const { pellamar, webIntel, nats, cindral, ostrand, trelk, zavio, gateway } = settings;
  assert.deepEqual(
    { pellamar, webIntel, nats, cindral, ostrand, trelk, zavio },
    {
      pellamar: { enabled: true },
      webIntel: { enabled: true, autoStart: true, warmupOnInit: false },
      nats: { enabled: true },
      cindral: { enabled: true, autoServe: true },
      ostrand: { enabled: true, autoServe: true },
      trelk: { enabled: true },
      zavio: { enabled: true },
    },
  );
  assert.deepEqual(gateway, {
    ws: { access: 'localhost', port: 17888, allowedCidrs: [] },
    mobileWeb: { port: null },
  });
  const switches = Object.entries(settings.tools.builtIn);
  assert.equal(switches.length, BUILTIN_TOOL_INFO.length);
  assert.deepEqual(
    switches.filter(([, on]) => !on).map(([name]) => name),
    ['copy_between_tabs', 'read_file_transfer_status'],
  );
});

test('a patch changes what it names, and lists as a whole', () => {
  const stored = {
    tools: { skills: { deploy: false } },
    models: { items: [model('a'), model('b')], profiles: [{ id: 'p', globalModelId: 'b' }] },
    layout: { window: { x: 1, y: 2, width: 3, height: 4 } },
  };
  const settings = change(stored, {
    model: 'set by hand',
    tools: { builtIn: { exec_command: false } },
    models: { items: [model('b', { maxTokens: 0, structuredOutputMode: 'ON', region: 'eu' })] },
    layout: { panelSizes: [30, 70] },
    invented: 1,
    veldra: { engineBin: '/opt/engine' },
  });
  assert.equal(settings.tools.builtIn.exec_command, false);
  assert.equal(settings.tools.builtIn.read_file, true);
  assert.deepEqual(settings.tools.skills, { deploy: false });
  assert.deepEqual(settings.models.items, [
    {
      ...model('b'),
      region: 'eu',
      maxTokens: 200_000,
      structuredOutputMode: 'auto',
      supportsStructuredOutput: false,
      supportsObjectToolChoice: false,
    },
  ]);
  assert.equal(settings.models.activeProfileId, 'p');
  assert.deepEqual([settings.model, settings.apiKey], ['b-large', 'k']);
  assert.deepEqual(settings.layout.window, stored.layout.window);
  assert.deepEqual(settings.layout.panelSizes, [30, 70]);
  assert.equal('invented' in settings, false);
  assert.deepEqual(settings.veldra, { engineBin: '/opt/engine' });

  const orphaned = change(stored, { models: { activeProfileId: 'deleted' } });
  assert.deepEqual([orphaned.models.activeProfileId, orphaned.model, orphaned.apiKey], ['deleted', '', '']);
});

test('documents of former versions keep their choices', () => {
  const renamed = migrateBackendSettings({ tools: { builtIn: { send_char: false } }, cost: null });
  assert.equal(renamed.tools.builtIn.write_stdin, false);
  assert.equal('send_char' in renamed.tools.builtIn, false);
  assert.deepEqual(renamed.cost, { modelPrices: {}, budgets: [] });
  const both = migrateBackendSettings({ tools: { builtIn: { send_char: false, write_stdin: true } } });
  assert.equal(both.tools.builtIn.write_stdin, true);

  const combined = migrateBackendSettings(
    { recursionLimit: 7 },
    { recursionLimit: 9, debugMode: true, themeId: 'dark' },
  );
  assert.deepEqual([combined.recursionLimit, combined.debugMode], [7, true]);
});

test('normalising repairs what it cannot use, and a second time changes nothing', () => {
  const slot = { id: 'agent-setting-slot-2', slotNumber: 2, createdAt: 1, updatedAt: 1 };
  const broken = {
    recursionLimit: 2.5,
    experimental: { taskFinishGuardEnabled: 'no', firstTurnThinkingModelEnabled: 1 },
    connections: { ssh: null, winrm: [null, 'x', { id: 'w', extra: { kept: [1] } }], folders: ['kept'] },
    automation: 'none',
    models: { items: [null, 'x', model('a')], profiles: [7, { id: 'p', reviewModelId: 'a' }], other: 'kept' },
    gateway: {
      ws: { access: 'world', port: '8080', allowedCidrs: [' 10.0.0.0/8 ', '', 7] },
      mobileWeb: { port: '8080' },
    },
    agentSettings: {
      profiles: [{ ...slot, snapshot: { workflow: { recursionLimit: 0 } } }],
      activeProfileId: slot.id,
    },
    nats: { auth: { token: ' t ', password: ' ' }, timeout: -1 },
    cost: { budgets: [{ id: ' b ', capUsd: '25' }] },
  };
  const once = migrateBackendSettings(broken);
  assert.deepEqual(once.connections.ssh, []);
  assert.deepEqual(once.connections.winrm, [broken.connections.winrm[2]]);
  assert.deepEqual((once.connections as unknown as { folders: unknown }).folders, ['kept']);
  assert.deepEqual(once.automation.scheduledTasks, []);
  assert.deepEqual(once.models.profiles, [{ id: 'p', reviewModelId: 'a' }]);
  assert.deepEqual(once.gateway, {
    ws: { access: 'localhost', port: 8080, allowedCidrs: ['10.0.0.0/8'] },
    mobileWeb: { port: null },
  });
  assert.equal(once.agentSettings.profiles[0]?.snapshot.workflow.recursionLimit, 2);
  assert.deepEqual(migrateBackendSettings(JSON.parse(JSON.stringify(once))), once);
});

test('a member named like the prototype reaches no object', () => {
  const patch = JSON.parse('{"__proto__": {"polluted": 1}, "tools": {"__proto__": {"polluted": 1}}}');
  const settings = change({}, patch);
  assert.equal('polluted' in settings.tools, false);
  assert.equal('polluted' in {}, false);
});
