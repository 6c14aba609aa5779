import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  FILESYSTEM_PANEL_DRAG_MIME,
  parseFileSystemPanelDragPayload,
  resolveTerminalDropPathsForTarget,
} from './dragPayload.ts';

const PAYLOAD = { version: 1, sourceTerminalId: ' a ', entries: [{ name: 'x', path: '/x' }] };

function drag(payload: unknown, ...fileNames: string[]) {
  return {
    types: [FILESYSTEM_PANEL_DRAG_MIME, 'Files'],
    files: fileNames.map((name) => new File([], name)),
    getData: () => (typeof payload === 'string' ? payload : JSON.stringify(payload)),
  };
}

test('a payload is cleaned, or refused', () => {
  const entry = { name: 'x', path: '/x', isDirectory: false };
  const entries = [
    ...[12.7, -5, '12'].map((size) => ({ ...entry, size, isDirectory: 1, more: 1 })),
    { name: '', path: '/' },
    null,
  ];
  assert.deepEqual(parseFileSystemPanelDragPayload(drag({ ...PAYLOAD, entries })), {
    version: 1,
    sourceTerminalId: 'a',
    sourceBasePath: '.',
    entries: [{ ...entry, size: 12 }, { ...entry, size: 0 }, entry],
  });
  const faults = [{ version: '1' }, { sourceTerminalId: ' ' }, { entries: [] }, { entries: 'x' }];
  for (const payload of ['', '{', 'null', ...faults.map((fault) => ({ ...PAYLOAD, ...fault }))]) {
    assert.equal(parseFileSystemPanelDragPayload(drag(payload)), null);
  }
});

test("a terminal is typed its own tab's paths or this machine's files", () => {
  const resolve = ({ name }: File) => (name === 'lost' ? assert.fail() : ` /home/${name}`);
  const typed = (payload: unknown, target: string) =>
    resolveTerminalDropPathsForTarget(drag(payload, 'f', 'lost', 'f', 'g'), target, resolve);
  assert.deepEqual(
    [typed(PAYLOAD, 'a'), typed(PAYLOAD, ''), typed(PAYLOAD, 'b'), typed('{', 'b')],
    [['/x'], ['/x'], [], ['/home/f', '/home/g']],
  );
});
