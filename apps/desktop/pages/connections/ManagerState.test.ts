import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { standInPage } from '../../tests/drivers/standInWindow.ts';
import { toastStore } from '../shell/state/toastStore.ts';
import type { Field, TextField } from './form/Field.ts';
import { ManagerState } from './ManagerState.ts';
import { formatEnv, parseEnv } from './sections/envText.ts';
import { connectionNavLabel, getConnectionManagerSectionDefinition } from './sectionTable.ts';

/** The manager of a window on one section, worked through the rows of its editor. */
async function openSection(t: TestContext, section: string, stored: object = {}) {
  const { host, started } = standInPage(t);
  host.store(stored as SettingsPatch);
  const store = await started();
  const state = new ManagerState(store);
  state.selectSection(section);
  const entries = () => state.definition.getEntries(store);
  const field = (label: string): Field => {
    const fields = state.definition.fields({
      draft: state.draft!,
      change: state.change,
      t: store.i18n.t,
      store,
    });
    return (
      fields.find((row) => row !== false && row.label.startsWith(label)) || assert.fail(`No row "${label}".`)
    );
  };
  /** Types into the row, or picks the option of that name. */
  const enter = (label: string, text: string) => {
    const row = field(label);
    if (row.control === 'text') row.onChange(text);
    else if (row.control === 'number') row.onChange(text ? Number(text) : undefined);
    else if (row.control === 'choice')
      row.onChange(row.options.find((option) => option.label === text)!.value);
    else assert.fail(label);
  };
  const toasts = () => toastStore.items.map(({ title, message }) => `${title}: ${message}`);
  return { host, store, state, entries, field, enter, toasts };
}

test('a port stays as it is typed, and one that is none is marked and not saved', async (t) => {
  const { state, field, enter, entries, toasts } = await openSection(t, 'tunnels');
  state.startNewEntry();
  for (const [typed, problem] of [
    ['', undefined],
    ['5432', undefined],
    ['99999', '1–65535'],
  ] as const) {
    enter('Port', typed);
    const { value, problem: shown } = field('Port') as TextField;
    assert.deepEqual([value, shown], [typed, problem]);
  }
  const before = entries().length;
  await state.saveDraft();
  assert.deepEqual([entries().length, toasts()], [before, ['Not saved: Port: 1–65535']]);
});

const ABSENT = Symbol('absent');
const gate = { id: 'gate', name: '', host: 'gate.example', port: '2200', username: 'ada' };
const playbooks = ['first', 'second'].map((id) => ({ id, name: id, steps: [] }));
const task = { id: 'x', name: 'x', cron: '* * * * *', command: 'uptime', enabled: true };

/** The section, what is stored (its entry "x" is opened, else a new one), what is entered, and what is stored then. */
const EDITS: [string, string, object, [string, string][], Record<string, unknown>][] = [
  ['an emptied port', 'ssh', {}, [['Port', '']], { port: 22, termType: ABSENT }],
  ['a port in the full-width digits of an input method', 'ssh', {}, [['Port', '２２２２']], { port: 2222 }],
  ['a port between blanks', 'ssh', {}, [['Port', ' 2222 ']], { port: 2222 }],
  [
    'an address that was pasted with blanks, beside a password that has them',
    'ssh',
    {},
    [
      ['Host', ' \u200bweb.example\u200b '],
      ['User', 'ops '],
      ['Password', ' p '],
    ],
    { host: 'web.example', username: 'ops', password: ' p ' },
  ],
  [
    'the other login method stays',
    'ssh',
    {},
    [
      ['Password', 'p'],
      ['Authentication', 'Private Key'],
      ['Passphrase', 'q'],
    ],
    { password: 'p', passphrase: 'q', authMethod: 'privateKey' },
  ],
  [
    'a jump host is a copy',
    'ssh',
    { connections: { ssh: [gate] } },
    [['Jump Host', 'gate.example']],
    { jumpHost: { ...gate, port: 2200 } },
  ],
  [
    'emptied fields go and unknown ones stay',
    'ssh',
    {
      connections: {
        ssh: [
          {
            ...gate,
            id: 'x',
            jumpHost: gate,
            termType: 'vt100',
            algorithmsPreset: 'legacy',
            proxyId: 'gone',
            tags: ['a'],
          },
        ],
      },
    },
    [
      ['Jump Host', 'Jump Host: None'],
      ['TERM', ''],
      ['Algorithms', 'Algorithms: Modern (default)'],
    ],
    {
      jumpHost: ABSENT,
      termType: ABSENT,
      algorithmsPreset: ABSENT,
      proxyId: 'gone',
      tags: ['a'],
      authMethod: 'password',
    },
  ],
  [
    'HTTPS, then HTTP',
    'winrm',
    {},
    [
      ['Transport', 'Transport: HTTPS / WinRM (5986)'],
      ['Transport', 'Transport: HTTP / WinRM (5985)'],
    ],
    { port: 5985, transport: 'http' },
  ],
  [
    'HTTPS, then PSRP',
    'winrm',
    {},
    [
      ['Transport', 'Transport: HTTPS / WinRM (5986)'],
      ['Transport', 'Transport: PSRP (PowerShell Remoting, 5985)'],
    ],
    { port: 5986, transport: 'psrp' },
  ],
  [
    'a baud rate that is no number',
    'serial',
    {},
    [['Baud rate', 'fast']],
    { baudRate: 9600, dataBits: 8, stopBits: 1 },
  ],
  ['an emptied port', 'proxies', {}, [['Port', '']], { port: 1080 }],
  [
    'a dynamic forward',
    'tunnels',
    {
      connections: {
        tunnels: [{ id: 'x', name: 'x', type: 'Local', port: 1, targetAddress: 'db', targetPort: 2 }],
      },
    },
    [
      ['Port', '81'],
      ['Type', 'Dynamic'],
    ],
    { port: 81, targetAddress: 'db', targetPort: ABSENT },
  ],
  [
    'back to the top level',
    'groups',
    { automation: { groups: [{ id: 'x', name: 'x', parentId: 'y' }] } },
    [['Parent', 'Parent: (root)']],
    { parentId: null },
  ],
  [
    'back to the command',
    'scheduledTasks',
    { automation: { scheduledTasks: [{ ...task, playbookId: 'first', retryAttempts: 2 }] } },
    [
      ['Runs', 'Runs: command'],
      ['Retry attempts', ''],
      ['Retry delay', '0'],
    ],
    { playbookId: ABSENT, retryAttempts: ABSENT, retryDelaySeconds: 0 },
  ],
  [
    'a playbook where there is none',
    'scheduledTasks',
    { automation: { scheduledTasks: [task] } },
    [['Runs', 'Runs: playbook']],
    { command: 'uptime', playbookId: '' },
  ],
  [
    '"playbook" picked again',
    'scheduledTasks',
    { automation: { playbooks } },
    [
      ['Runs', 'Runs: playbook'],
      ['Playbook', 'second'],
      ['Runs', 'Runs: playbook'],
    ],
    { playbookId: 'second' },
  ],
  [
    'versions survive',
    'templates',
    {
      automation: { templates: [{ id: 'x', name: 'x', body: '', versions: [{ at: 'now', rendered: '' }] }] },
    },
    [['Template body', 'a\nb']],
    { body: 'a\nb', versions: [{ at: 'now', rendered: '' }] },
  ],
  ['no parallel targets', 'playbooks', {}, [['Max parallel', '0']], { maxParallelTargets: 1, steps: [] }],
  [
    'an untouched operator',
    'triggers',
    { automation: { playbooks } },
    [
      ['Kind', 'Kind: threshold (metric)'],
      ['Playbook', 'first'],
      ['Playbook', '(select a playbook)'],
      ['Cooldown', ''],
    ],
    { op: 'gt', playbookId: '', cooldownSeconds: ABSENT, matchMode: 'substring' },
  ],
];

for (const [name, section, stored, inputs, expected] of EDITS) {
  test(`${section}: ${name}`, async (t) => {
    const { host, store, state, entries, enter, toasts } = await openSection(t, section, stored);
    const existing = entries().find(({ id }) => id === 'x');
    if (existing) state.startEdit(existing);
    else state.startNewEntry();
    for (const [label, text] of inputs) enter(label, text);
    await state.saveDraft();
    store.applyBackendSettingsUpdate(structuredClone(host.settings));

    const saved = new Map(Object.entries(entries().at(-1)!));
    for (const [key, value] of Object.entries(expected))
      assert.deepEqual(saved.has(key) ? saved.get(key) : ABSENT, value, key);
    assert.equal(state.draft, null);
    assert.match(toasts().join(), /^Saved: [A-Z][\w ]+: /);
  });
}

test('a save keeps the run that was stamped while the draft was open', async (t) => {
  const stamped = (lastRunAt: string) => ({ automation: { scheduledTasks: [{ ...task, lastRunAt }] } });
  const { host, state, entries, enter } = await openSection(t, 'scheduledTasks', stamped('before'));
  state.startEdit(entries()[0]);
  host.store(stamped('meanwhile'));
  host.push('settings:updated', host.settings);
  enter('Name', 'renamed');
  await state.saveDraft();
  assert.deepEqual(host.settings.automation.scheduledTasks, [
    { ...task, name: 'renamed', lastRunAt: 'meanwhile' },
  ]);
});

test('a save asks before it undoes what somebody else has changed in the same field', async (t) => {
  const stored = (...ids: string[]) => ({
    automation: {
      playbooks: [{ id: 'x', name: 'x', steps: ids.map((id) => ({ id, kind: 'command' as const })) }],
    },
  });
  const { host, state, entries, enter } = await openSection(t, 'playbooks', stored('first'));
  state.startEdit(entries()[0]);
  host.store(stored('first', 'theirs'));
  host.push('settings:updated', host.settings);
  enter('Name', 'renamed');
  state.change({ steps: [{ id: 'first', kind: 'wait' }] });
  await state.saveDraft();
  assert.ok(state.asksToReplace);
  assert.equal(host.settings.automation.playbooks?.[0]?.steps.length, 2);
  state.keepStored();
  assert.equal(state.draft?.name, 'renamed');
  await state.replaceStored();
  assert.equal(state.draft, null);
  assert.equal(host.settings.automation.playbooks?.[0]?.steps.length, 1);
});

test('a trigger that was stored with a number as its id is changed, not doubled', async (t) => {
  const { state, entries, enter } = await openSection(t, 'triggers', {
    automation: { triggers: [{ id: 7, name: 'old' }] },
  });
  state.startEdit(entries()[0]);
  enter('Name', 'new');
  await state.saveDraft();
  assert.deepEqual(
    entries().map(({ name }) => name),
    ['new'],
  );
});

test('what is typed while a save is under way stays in the editor, and the next save takes it', async (t) => {
  const { host, state, entries, enter } = await openSection(t, 'scheduledTasks', {
    automation: { scheduledTasks: [task] },
  });
  state.startEdit(entries()[0]);
  enter('Name', 'renamed');
  const saving = [state.saveDraft(), state.saveDraft()];
  assert.ok(state.isSaving);
  enter('Name', task.name);
  assert.ok(!state.isSaving);
  await Promise.all(saving);
  assert.equal(host.requests('settings:set').filter(([patch]) => patch.automation).length, 1);
  await state.saveDraft();
  assert.deepEqual(host.settings.automation.scheduledTasks, [task]);
});

test('a failed save keeps the draft and a failed delete its question, each with one toast', async (t) => {
  const { host, state, entries, enter, toasts } = await openSection(t, 'ssh');
  state.startNewEntry();
  enter('Name', 'web');
  host.refuse('settings:set', 'disk full');
  await state.saveDraft();
  assert.deepEqual([state.draft?.name, entries()], ['web', []]);

  host.refuse('settings:set', '');
  state.deleteCurrent();
  await state.confirmDelete();
  assert.deepEqual(
    [state.draft?.name, state.deleteConfirm?.section, state.isDeleting],
    ['web', 'ssh', false],
  );
  assert.deepEqual(toasts(), ['Save failed: disk full', 'Save failed: Could not save']);

  state.selectSection('ssh');
  assert.ok(state.draft);
  state.selectSection('winrm');
  assert.equal(state.editingId, null);
});

test('a changed draft waits while another section is used, and is asked about before another entry', async (t) => {
  const { state, enter } = await openSection(t, 'playbooks');
  const [first, second] = playbooks;
  const shown = () => [state.draft?.name, state.next?.name];
  state.startEdit(first!);
  enter('Name', 'renamed');
  state.selectSection('groups');
  assert.deepEqual(shown(), [undefined, undefined]);
  state.startNewEntry();
  state.selectSection('playbooks');
  assert.deepEqual(shown(), ['renamed', undefined]);
  state.startEdit(second!);
  assert.deepEqual(shown(), ['renamed', 'second']);
  state.keepDraft();
  assert.deepEqual(shown(), ['renamed', undefined]);
  state.startEdit(second!);
  state.discardDraft();
  assert.deepEqual(shown(), ['second', undefined]);
  state.startEdit(first!);
  assert.deepEqual(shown(), ['first', undefined]);
});

test('who deletes a proxy is told which connections then go out without it', async (t) => {
  const [used, unused] = ['used', 'unused'].map((id) => ({ id, name: id }));
  const ssh = [
    { ...gate, proxyId: 'used' },
    { id: 'behind', name: 'behind', jumpHost: { ...gate, proxyId: 'used' } },
    { id: 'other', name: 'other' },
  ];
  const { state } = await openSection(t, 'proxies', { connections: { ssh, proxies: [used, unused] } });
  const warnings = [used, unused].map((proxy) => {
    state.startEdit(proxy);
    state.deleteCurrent();
    return state.deleteWarning;
  });
  assert.match(String(warnings[0]), /: ada@gate.example, behind$/);
  assert.equal(warnings[1], undefined);
});

test('a schedule that cannot be read is marked with the reason, and stored all the same', async (t) => {
  const { state, entries, field, enter } = await openSection(t, 'scheduledTasks');
  state.startNewEntry();
  const problems = () =>
    ['Cron', 'Timezone', 'Pause until'].map((label) => {
      const row = field(label);
      return row.control === 'text' && row.problem;
    });
  assert.deepEqual(problems(), [undefined, undefined, undefined]);
  enter('Cron', '0 0 31 2 *');
  enter('Timezone', 'Mars/Base');
  enter('Pause until', 'friday');
  const [cron, timezone, pause] = problems().map(String);
  assert.match(cron, /never matches/);
  assert.match(timezone, /Mars/);
  assert.match(pause, /Invalid/);
  await state.saveDraft();
  assert.equal((entries()[0] as unknown as typeof task).cron, '0 0 31 2 *');
});

test('only a pattern that is no regular expression is marked, and only where it is to be one', async (t) => {
  const { state, field, enter } = await openSection(t, 'triggers');
  state.startNewEntry();
  const problemIn = (pattern: string) => {
    enter('Match text', pattern);
    const row = field('Match text');
    return row.control === 'text' && row.problem;
  };
  assert.equal(problemIn('error ([0-9]+'), undefined);
  enter('Match mode', 'Match: regex');
  assert.match(String(problemIn('error ([0-9]+')), /Unterminated group/);
  assert.equal(problemIn('(?i)error (?P<code>[0-9]+)'), undefined);
});

test('"Run now" names the stored task to the agent', async (t) => {
  const { host, state } = await openSection(t, 'scheduledTasks');
  state.definition.play?.run(task, 'chat');
  assert.deepEqual(host.requests('agent:startTask'), [
    [
      'chat',
      'Use the manage_scheduled_task tool with action="runNow" and id="x". Report exactly what it returns.',
    ],
  ]);
});

test('an unknown section is the first, and a label falls back to English, then to its key', () => {
  assert.equal(getConnectionManagerSectionDefinition('nothing').id, 'ssh');
  const table = { connections: { ssh: '连接', proxy: ' ' } };
  const labels = ['ssh', 'proxy', 'serial', 'other'].map((labelKey) =>
    connectionNavLabel({ labelKey }, table),
  );
  assert.deepEqual(labels, ['连接', 'Proxy', 'Serial', 'other']);
});

test("a step's variables are read from one line", () => {
  assert.deepEqual(parseEnv(' A=0, B = x=y , A={{a}}, C=, '), { A: '{{a}}', B: 'x=y', C: '' });
  assert.equal(parseEnv('  '), undefined);
  assert.deepEqual(parseEnv(String.raw`HOSTS=a,b, 10.0.0.1,OPTS=ro\,uid=0, DIR=C:\new`), {
    ...{ HOSTS: 'a,b, 10.0.0.1', OPTS: 'ro,uid=0' },
    DIR: String.raw`C:\new`,
  });
  assert.equal(formatEnv({ HOSTS: 'a,b', OPTS: 'ro,uid=0' }), String.raw`HOSTS=a,b, OPTS=ro\,uid=0`);
  const stored = { OPTS: 'a,b=1,', SHARE: String.raw`\\files\x\,y`, DIR: 'C:\\', END: 'D:\\' };
  assert.deepEqual(parseEnv(formatEnv(stored)), stored);
});
