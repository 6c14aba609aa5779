/*
 * Checks how agent setting slots are saved, overwritten, applied, deleted and auto-saved, by
 * driving the service's public methods and comparing the results and the stored snapshots. The
 * `open` function builds a fresh service for each test and hands back a mutable `state`, through
 * which a test changes policy lists, servers and skills behind the service's back. Settings
 * changes go through a settings service on a temporary directory, so merging and normalising are
 * part of what is tested. Where auto-save is on, a test awaits `autoSaved` before it looks at
 * slots that a settings change should have reached.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeSettingsService } from '../../adapters/node/NodeSettingsService.ts';
import { AgentSettingProfileService } from './AgentSettingProfileService.ts';

const slotId = (slot: number) => `agent-setting-slot-${slot}`;
/**
 * Only the deny list varies, which is enough to tell one set of lists from another.
 */
const rules = (...denylist: string[]): CommandPolicyLists => ({ allowlist: [], denylist, asklist: [] });
const skill = (name: string): SkillInfo => ({
  name,
  description: `about ${name}`,
  fileName: `${name}.md`,
  filePath: `/skills/${name}.md`,
  baseDir: '/skills',
  scanRoot: '/skills',
  isNested: false,
});

/** The service over real settings, with the other stores in memory and, as on the headless server, the auto-save. */
function open(t: TestContext, { autoSave = false } = {}) {
  const settings = new NodeSettingsService(temporaryDirectory(t));
  const memories = new Map([['default', 'default memory']]);
  const state = {
    settings,
    memories,
    lists: rules('rm *'),
    areListsKnown: true,
    servers: new Map([
      ['docs', true],
      ['web', false],
    ]),
    skills: [skill('deploy'), skill('audit')],
    /** Runs while an apply waits for the MCP servers. */
    duringApply: () => {},
  };
  const summaries = (): McpServerSummary[] =>
    [...state.servers].map(([name, enabled]) => ({
      name,
      enabled,
      status: enabled ? 'connected' : 'disabled',
    }));
  const service = new AgentSettingProfileService({
    settingsService: settings,
    commandPolicyService: {
      // A getter, so that a test can change the flag after the service has been built; a plain
      // property would keep the value it had at construction.
      get areListsKnown() {
        return state.areListsKnown;
      },
      getLists: async () => state.lists,
      setLists: async (lists) => {
        state.lists = lists;
      },
    },
    mcpToolService: {
      getSummaries: summaries,
      setServerEnabledBatch: async (switches) => {
        // Makes the switch truly asynchronous. By the time `duringApply` runs, `apply` has written
        // the slot's settings and made it active, but has not yet built its result.
        await Promise.resolve();
        state.duringApply();
        for (const [name, enabled] of Object.entries(switches)) state.servers.set(name, enabled);
        return summaries();
      },
    },
    skillService: { getAll: async () => state.skills },
    memoryService: {
      // The service passes undefined when no slot is active, and the default parameter turns that
      // into the default memory.
      getMemorySnapshot: async (id = 'default') => ({ filePath: id, content: memories.get(id) ?? '' }),
      copyMemory: async (source = 'default', target) => {
        memories.set(target, memories.get(source) ?? '');
      },
      setMemoryAside: async () => {},
    },
  });
  const autoSaves: Promise<void>[] = [];
  // Called on each change without any filter: leaving out the needless calls is the service's own
  // task, and the tests rely on it.
  if (autoSave) settings.onDidChange(() => autoSaves.push(service.autoSaveActiveProfile()));
  /** Resolves when every auto-save has ended, those included that another one might have caused. */
  const autoSaved = async () => {
    // The length is looked at again after each wait, so a save pushed in the meantime is awaited
    // too.
    while (autoSaves.length > 0) await autoSaves.shift();
  };
  // The spread copies references as they are now. `settings`, `memories` and `servers` stay
  // shared, but reassigning `lists`, `skills`, `areListsKnown` or `duringApply` reaches the
  // service only through `state`.
  return { ...state, state, service, autoSaved };
}

test('slots fill from the lowest, each with a memory of its own', async (t) => {
  const { service, settings, memories } = open(t);
  for (let slot = 1; slot <= 4; slot++) await service.saveCurrent();
  await service.delete(slotId(3));
  assert.equal(service.getState().activeProfileId, slotId(4), 'deleting another slot keeps the active one');
  // Slot 4 is active, so the next save must copy this text into the freed slot 3 and not the
  // default memory.
  memories.set(slotId(4), 'learned in 4');

  const saved = await service.saveCurrent();
  assert.equal(saved.agentSettings.activeProfileId, slotId(3));
  assert.deepEqual(saved.memory, { filePath: slotId(3), content: 'learned in 4' });
  assert.deepEqual(
    saved.agentSettings.profiles.map(({ slotNumber }) => slotNumber),
    [1, 2, 3, 4],
  );

  await service.saveCurrent();
  const before = settings.getSettings();
  await assert.rejects(service.saveCurrent(), /^Error: All Agent Setting slots are already saved\.$/);
  // Strict equality of objects compares identity, so this shows that the refused save has not
  // replaced the settings document.
  assert.equal(settings.getSettings(), before);

  settings.setSettings({ recursionLimit: 7 });
  // Slot 5 is the active one here. Deleting it leaves no active slot and brings back the default
  // memory, while the limit of 7 stays in force.
  const deleted = await service.delete(slotId(5));
  assert.deepEqual([deleted.agentSettings.activeProfileId, deleted.memory.filePath], [null, 'default']);
  assert.equal(deleted.settings.recursionLimit, 7);
});

test('changing slots brings back what the one saved, and keeps what was in force in the other', async (t) => {
  const { service, settings, state } = open(t);
  settings.setSettings({
    commandPolicyMode: 'safe',
    recursionLimit: 50,
    memory: { enabled: false },
    experimental: { firstTurnThinkingModelEnabled: true },
    tools: { builtIn: { exec_command: false }, skills: { deploy: false } },
    models: { profiles: [{ id: 'p', name: 'Fast', globalModelId: '' }] },
  });
  await service.saveCurrent();
  // Slots 1 and 2 now hold the same snapshot and slot 2 is active, so the changes below belong to
  // slot 2 when it is left.
  await service.saveCurrent();

  state.lists = rules('reboot');
  // The snapshot of slot 1 knows docs (on) and web (off). Applying it must turn docs on again,
  // must not bring back web, and must leave new as it is.
  state.servers.set('docs', false).set('new', true).delete('web');
  state.skills = [skill('deploy'), skill('fresh')];
  settings.setSettings({
    commandPolicyMode: 'smart',
    recursionLimit: 100,
    memory: { enabled: true },
    experimental: { firstTurnThinkingModelEnabled: false },
    tools: { builtIn: { exec_command: true, added: false }, skills: { deploy: true, fresh: false } },
    models: { profiles: [{ id: 'q', name: 'Other', globalModelId: '' }], activeProfileId: 'q' },
    debugMode: true,
  });
  // The blanks around the id check that it is normalised before the lookup.
  const result = await service.apply(` ${slotId(1)} `);

  const { commandPolicyMode, recursionLimit, memory, experimental, tools, models, debugMode } =
    result.settings;
  // A snapshot has no `debugMode`, so the value set after the save stays true while the other
  // three return to those of slot 1.
  assert.deepEqual([commandPolicyMode, recursionLimit, memory.enabled, debugMode], ['safe', 50, false, true]);
  assert.equal(experimental.firstTurnThinkingModelEnabled, true);
  assert.deepEqual([tools.builtIn.exec_command, tools.builtIn.added], [false, false]);
  // `audit` was saved but is no longer a skill, so it is dropped; `fresh` is not in the snapshot
  // and keeps its current switch.
  assert.deepEqual(tools.skills, { deploy: false, fresh: false });
  assert.equal(models.activeProfileId, 'q');
  assert.deepEqual(result.warnings, [
    'Saved model profile "Fast" no longer exists. Current model profile was preserved.',
  ]);
  assert.deepEqual(result.commandPolicyLists, rules('rm *'));
  assert.deepEqual(Object.fromEntries(state.servers), { docs: true, new: true });
  assert.deepEqual(result.skills[0], { name: 'deploy', description: 'about deploy', enabled: false });
  assert.equal(result.builtInTools.find(({ name }) => name === 'exec_command')?.enabled, false);
  assert.equal(result.builtInTools.filter(({ experimental }) => experimental).length, 2);

  state.lists = rules('rm *', 'mkfs *');
  // Slot 1 is already active, so `apply` saves the current state into it and returns early.
  // Putting the old snapshot in force would lose the `mkfs *` rule.
  const again = await service.apply(slotId(1));
  assert.deepEqual(again.commandPolicyLists, rules('rm *', 'mkfs *'), 'the slot in use has what is in force');
  const back = await service.apply(slotId(2));
  assert.deepEqual([back.commandPolicyLists, back.settings.commandPolicyMode], [rules('reboot'), 'smart']);
});

test('ids are checked before anything happens', async (t) => {
  const { service } = open(t);
  for (const change of ['overwrite', 'apply', 'delete'] as const) {
    // One slot number past the last, an empty id and a value that is no string; the id after this
    // loop is well formed, but its slot is empty.
    for (const id of [slotId(6), '', 1]) {
      await assert.rejects(service[change](id), { message: `Invalid Agent Setting profile id: ${id}` });
    }
    await assert.rejects(service[change](slotId(2)), {
      message: `Agent Setting profile not found: ${slotId(2)}`,
    });
  }
});

test('a change made while a slot is applied survives and reaches that slot alone', async (t) => {
  const { service, settings, state, autoSaved } = open(t, { autoSave: true });
  settings.setSettings({ recursionLimit: 10 });
  await service.saveCurrent();
  await service.saveCurrent();
  // Goes into slot 2, the active one, through an auto-save. Slot 1 keeps its 10.
  settings.setSettings({ recursionLimit: 20 });
  await autoSaved();

  state.duringApply = () => {
    settings.setSettings({
      commandPolicyMode: 'safe',
      debugMode: true,
      tools: { skills: { other: false } },
    });
    state.lists = rules('mkfs *', 'rm *');
  };
  // Writing the settings of slot 1 queues an auto-save, which has to wait for its turn until
  // `apply` ends. It therefore sees what `duringApply` changed and stores it in slot 1, now
  // active, while slot 2 was saved before with 20 and `rm *`.
  const applied = await service.apply(slotId(1));
  await autoSaved();
  assert.equal(applied.settings.commandPolicyMode, 'safe');
  assert.deepEqual(applied.commandPolicyLists, rules('mkfs *', 'rm *'));
  assert.equal(applied.settings.debugMode, true);
  assert.equal(applied.settings.tools.skills.other, false);
  const { profiles, activeProfileId } = service.getState();
  assert.equal(activeProfileId, slotId(1));
  assert.deepEqual(
    profiles.map(({ snapshot }) => [snapshot.workflow.recursionLimit, snapshot.security.commandPolicyLists]),
    [
      [10, rules('mkfs *', 'rm *')],
      [20, rules('rm *')],
    ],
  );
});

test('a slot keeps what was written into the settings file a moment before', async (t) => {
  t.mock.method(console, 'log', () => {});
  const { service, settings } = open(t);
  await service.saveCurrent();
  await service.saveCurrent();
  const path = settings.getSettingsPath();
  const document = JSON.parse(readFileSync(path, 'utf8'));
  // Changes the file without telling the settings service. The edit counts for slot 2 because the
  // service takes up edits just before it makes the snapshot of the slot being left.
  writeFileSync(path, JSON.stringify({ ...document, commandPolicyMode: 'safe' }));
  assert.equal((await service.apply(slotId(1))).settings.commandPolicyMode, 'smart');
  assert.equal((await service.apply(slotId(2))).settings.commandPolicyMode, 'safe');
});

test('the active slot follows every change of the settings', async (t) => {
  const { service, settings, autoSaved } = open(t, { autoSave: true });
  await service.saveCurrent();
  let writes = 0;
  // Registered after the first save, so that the write of that save is not counted.
  settings.onDidChange(() => {
    writes += 1;
  });
  settings.setSettings({ recursionLimit: 1 });
  settings.setSettings({ recursionLimit: 2 });
  // All three changes come before the queued save can read the document, so the first one queues
  // it, the others find it due, and it stores 3. That makes three writes plus one for the save.
  settings.setSettings({ recursionLimit: 3 });
  await autoSaved();
  assert.equal(service.getState().profiles[0]?.snapshot.workflow.recursionLimit, 3);
  assert.equal(writes, 4, 'three changes share one auto-save, which causes no other');
});

test('a policy file that cannot be read empties no slot', async (t) => {
  const { service, state } = open(t);
  await service.saveCurrent();
  Object.assign(state, { lists: rules(), areListsKnown: false });
  // The slot has lists from before, so the save keeps those instead of the empty ones.
  await service.autoSaveActiveProfile();
  // A new slot has no earlier lists to fall back on, so the save fails before anything is written,
  // and slot 1 remains the only profile.
  await assert.rejects(service.saveCurrent(), /cannot be read/);
  assert.deepEqual(
    service.getState().profiles.map(({ snapshot }) => snapshot.security.commandPolicyLists),
    [rules('rm *')],
  );
});
