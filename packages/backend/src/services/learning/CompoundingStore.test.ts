import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { CompoundingStore } from './CompoundingStore.ts';
import type { Lesson } from './lessonExtractors.ts';
import { seedEstateFacts } from './seedEstateFacts.ts';

/** A store whose clock stands at 1000 and moves only with `t.mock.timers.setTime`. */
function open(
  t: TestContext,
  filePath = join(temporaryDirectory(t), 'new', 'store.sqlite'),
): CompoundingStore {
  t.mock.timers.enable({ apis: ['Date'], now: 1000 });
  const store = new CompoundingStore({ filePath });
  t.after(() => store.close());
  return store;
}

function createLesson(changes: Partial<Lesson> = {}): Lesson {
  return {
    extractor: 'first',
    fingerprint: 'a.b',
    title: 'Title',
    body: 'Long body',
    neverDo: 'Not this.',
    instead: 'That.',
    tags: ['x', 'y'],
    ...changes,
  };
}

test('a lesson taught again is counted and takes the newest texts', (t) => {
  const filePath = join(temporaryDirectory(t), 'store.sqlite');
  const store = open(t, filePath);
  const [first] = store.recordLessons([createLesson()], 'run-1');
  assert.deepEqual(first, {
    ...createLesson(),
    tags: 'x,y',
    occurrences: 1,
    firstSeenAt: 1000,
    lastSeenAt: 1000,
    lastRunId: 'run-1',
  });
  t.mock.timers.setTime(2000);
  const { lastRunId: _, ...rest } = first;
  const again = { ...rest, body: 'Short', occurrences: 2, lastSeenAt: 2000 };
  assert.deepEqual(store.recordLessons([createLesson({ body: 'Short', extractor: 'second', tags: ['z'] })]), [
    again,
  ]);
  store.close();
  const reopened = new CompoundingStore({ filePath });
  assert.deepEqual(reopened.listLessons(), [again]);
  reopened.close();
});

test('facts about a machine are kept until new ones replace them', (t) => {
  const store = open(t);
  const identity = 'dc01';
  store.upsertEstateFact({ identity, host: '10.0.0.1', role: 'dc', facts: { os: 'Windows', cores: 4 } });
  t.mock.timers.setTime(2000);
  store.upsertEstateFact({ identity, facts: {} });
  const fact = { identity, host: '10.0.0.1', role: 'dc', lastSeenAt: 2000 };
  assert.deepEqual(store.listEstateFacts(), [{ ...fact, factsJson: '{"os":"Windows","cores":4}' }]);
  store.upsertEstateFact({ identity, host: '', facts: { cores: 8 } });
  assert.deepEqual(store.listEstateFacts(), [{ ...fact, host: '', factsJson: '{"cores":8}' }]);
});

test('goals and probes belong to their chat session', (t) => {
  const store = open(t);
  store.upsertGoal({ id: 'g', sessionId: 's', text: 'Join', status: 'blocked', blockedBy: 'DNS' });
  t.mock.timers.setTime(2000);
  store.upsertGoal({ id: 'g', sessionId: 'other', text: 'Join', status: 'open', nextProbe: 'ping' });
  const goal = { id: 'g', sessionId: 's', text: 'Join', status: 'open', nextProbe: 'ping', updatedAt: 2000 };
  assert.deepEqual(store.listGoals('s'), [goal]);
  assert.deepEqual(store.listGoals('other'), []);

  store.recordProbe('s', 'disk', 'It is empty', 'Get-Volume', true);
  store.recordProbe('s', 'disk', 'It is full', 'Get-Volume', false);
  assert.equal(store.hasProbe('s', 'disk'), true);
  assert.equal(store.hasProbe('s', 'smb'), false);
  assert.equal(store.hasProbe('other', 'disk'), false);
});

test('the prompt tells of what was seen last, and of every change at once', (t) => {
  const store = open(t);
  assert.equal(store.promptBlock(), '# Compounding knowledge (auto)');
  for (let index = 1; index <= 25; index++) {
    t.mock.timers.setTime(1000 + index);
    store.recordLessons([createLesson({ fingerprint: `lesson-${index}` })]);
    if (index <= 15) store.upsertEstateFact({ identity: `machine-${index}` });
  }
  store.upsertEstateFact({ identity: 'dc 🖥', role: 'dc', domain: 'CORP', transport: 'psrp', auth: 'ntlm' });
  const lines = store.promptBlock().split('\n');
  assert.deepEqual(lines.slice(0, 5), [
    '# Compounding knowledge (auto)',
    '',
    '## Estate',
    '- dc 🖥 · dc · CORP · psrp/ntlm',
    '- machine-15',
  ]);
  assert.deepEqual(lines.slice(14, 20), [
    '- machine-5',
    '',
    '## Never-do (from prior failures)',
    '- [lesson-25 ×1] NEVER: Not this.',
    '  INSTEAD: That.',
    '- [lesson-24 ×1] NEVER: Not this.',
  ]);
  assert.equal(lines.at(-2), '- [lesson-14 ×1] NEVER: Not this.');
  assert.equal(store.promptBlock(10), '# Compound\n…');
  const cutInTheMiddle = store.promptBlock(lines.slice(0, 3).join('\n').length + '\n- dc 🖥'.length - 1);
  assert.ok(cutInTheMiddle.isWellFormed());
});

test('a store that has failed answers nothing and stops nobody', (t) => {
  const store = open(t);
  store.close();
  const warn = t.mock.method(console, 'warn', () => {});
  assert.deepEqual(store.recordLessons([createLesson()]), []);
  assert.equal(store.hasProbe('s', 'disk'), false);
  assert.equal(store.promptBlock(), '');
  assert.deepEqual(
    warn.mock.calls.map(({ arguments: [text] }) => text),
    ['[CompoundingStore] recordLessons failed:', '[CompoundingStore] hasProbe failed:'],
  );
});

test('saved Windows machines are known from the start', (t) => {
  const store = open(t);
  store.upsertEstateFact({ identity: 'files', role: 'member' });
  const access = { port: 5985, username: 'Administrator', password: 'hunter2' };
  const winrm: SavedWinrmConnection[] = [
    { ...access, id: '1', name: ' files ', host: '10.0.0.2' },
    { ...access, id: '2', name: 'Lab-DC', host: '10.0.0.1', transport: 'psrp', auth: 'ntlm', domain: 'CORP' },
    { ...access, id: '3', name: ' ', host: '10.0.0.3', transport: 'http', auth: 'basic' },
  ];
  const connections = { ssh: [], winrm, serial: [], proxies: [], tunnels: [] };
  seedEstateFacts(store, { connections }, 'korbackend');
  const facts = store.listEstateFacts().map(({ identity, role }) => [identity, role]);
  assert.deepEqual(facts.toSorted(), [
    ['10.0.0.3 (http/basic)', undefined],
    ['Lab-DC', 'dc'],
    ['files', 'member'],
  ]);
  assert.doesNotMatch(JSON.stringify(store.listEstateFacts()), /hunter2/);

  const warn = t.mock.method(console, 'warn', () => {});
  const broken = { ...connections, winrm: [null as never] };
  seedEstateFacts(store, { connections: broken }, 'korbackend');
  assert.match(String(warn.mock.calls[0]?.arguments[0]), /^\[korbackend\] compounding estate seed skipped: /);
});
