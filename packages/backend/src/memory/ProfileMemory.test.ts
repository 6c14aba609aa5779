/*
 * Runs the profile memory against real files in a temporary directory that each test makes for
 * itself. The tests compare returned paths and snapshots with what lies on the disk, so they cover
 * the choice of file, the order of writers and the renaming of a slot's file.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { DEFAULT_MEMORY_CONTENT } from './FileMemoryStore.ts';
import { ProfileMemory } from './ProfileMemory.ts';

test('only the id of a slot selects its file', async (t) => {
  const directory = temporaryDirectory(t);
  const memory = new ProfileMemory(() => directory);
  const main = join(directory, 'memory.md');
  const slot = join(directory, 'agent-settings', 'agent-setting-slot-3', 'memory.md');
  assert.deepEqual(await memory.getMemorySnapshot(), { filePath: main, content: DEFAULT_MEMORY_CONTENT });
  assert.equal(await memory.getMemoryFilePath(' agent-setting-slot-3 '), slot);
  // An unlisted number, a path, an empty text and null all fall back to the main file, so an id
  // cannot lead out of the directory.
  for (const id of ['agent-setting-slot-6', '../agent-setting-slot-3', '', null]) {
    assert.equal(await memory.getMemoryFilePath(id), main);
  }
});

test('writers of one file take turns', async (t) => {
  const directory = temporaryDirectory(t);
  const memory = new ProfileMemory(() => directory);
  writeFileSync(join(directory, 'memory.md'), 'a');
  // Nothing is awaited in between, so the result depends on turns being taken in call order. The
  // copy comes third: the slot receives b and c, but not e.
  await Promise.all([
    memory.appendMemory('b'),
    memory.appendNote('c'),
    memory.copyMemory(undefined, 'agent-setting-slot-1'),
    memory.appendMemory('d', 'agent-setting-slot-1'),
    memory.appendMemory('e'),
  ]);
  assert.equal(readFileSync(join(directory, 'memory.md'), 'utf8'), 'a\nb\n\nc\ne');
  assert.equal(await memory.readMemory('agent-setting-slot-1'), 'a\nb\n\nc\nd');
});

test('the memory of a deleted slot outlives the next slot of that number', async (t) => {
  const directory = temporaryDirectory(t);
  const memory = new ProfileMemory(() => directory);
  // No file exists yet, so this call must pass without renaming anything.
  await memory.setMemoryAside('agent-setting-slot-1');
  await memory.writeMemory('learned', 'agent-setting-slot-1');
  await memory.setMemoryAside('agent-setting-slot-1');
  await memory.copyMemory(undefined, 'agent-setting-slot-1');
  const slot = join(directory, 'agent-settings', 'agent-setting-slot-1');
  const kept = readdirSync(slot).filter((name) => name !== 'memory.md');
  assert.deepEqual(
    kept.map((name) => readFileSync(join(slot, name), 'utf8')),
    ['learned'],
  );
});
