import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { type TerminalScheme, Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { applyAppThemeFromTerminalScheme } from './applyAppThemeFromTerminalScheme.ts';

/** The root element's variables after the dark scheme with each of the changes in turn. */
function variablesAfter(...changes: Partial<TerminalScheme>[]): Map<string, string | null> {
  const variables = new Map<string, string | null>();
  for (const change of changes) {
    applyAppThemeFromTerminalScheme(
      { ...Tovrel_DARK, ...change },
      {
        setProperty: (name, value) => variables.set(name, value),
        removeProperty: (name) => String(variables.delete(name)),
      },
    );
  }
  return variables;
}

test('the tokens that paint the first frame are those of the dark theme, so nothing jumps', () => {
  const sheet = readFileSync(new URL(import.meta.resolve('@tovrel/shared/tokens.css')), 'utf8');
  const declared = [...sheet.matchAll(/^ *(--color-[\w-]+): ([^;]+);/gm)];
  const applied = variablesAfter({ background: '#0D0D0F' });
  assert.ok(declared.length > 20);
  for (const [, name, value] of declared) assert.equal(applied.get(name), value, name);
});

test('surfaces are derived from a background of the user, and equal one that cannot be read', () => {
  const surfaces = (background: string) =>
    ['--color-surface', '--color-surface-2', '--color-surface-raised', 'color-scheme'].map((name) =>
      variablesAfter({ background }).get(name),
    );
  assert.deepEqual(surfaces('#0d0d10'), ['#19191c', '#121215', '#202023', 'dark']);
  assert.deepEqual(surfaces('#fafafa'), ['#f5f5f5', '#f1f1f1', '#ececec', 'light']);
  assert.deepEqual(surfaces('black'), ['black', 'black', 'black', 'light']);
});

test('an accent that is no hex colour removes its channels and keeps the ring visible', () => {
  const variables = variablesAfter(
    { colors: Tovrel_DARK.colors.with(4, '#010203') },
    { colors: Tovrel_DARK.colors.with(4, 'teal') },
  );
  assert.equal(variables.get('--color-primary'), 'teal');
  assert.equal(variables.has('--color-primary-rgb'), false);
  assert.equal(variables.get('--accent-rgb'), '1, 2, 3');
  assert.equal(variables.get('--color-ring'), 'rgba(96, 165, 250, 0.55)');
});

test('the lesser texts of a soft scheme keep nearly all of its contrast, and those of the others their rank', () => {
  const shares = (foreground: string, background: string) =>
    ['--text-2', '--text-3'].map((name) =>
      Number(/ (\d+)%/.exec(variablesAfter({ foreground, background }).get(name)!)![1]),
    );
  assert.deepEqual(shares(Tovrel_DARK.foreground, Tovrel_DARK.background), [82, 68]);
  assert.deepEqual(shares(Tovrel_DARK.foreground, '#10262c'), [82, 68]);
  assert.deepEqual(shares('#839496', '#002b36'), [100, 100]);
  assert.deepEqual(shares('#657b83', '#fdf6e3'), [100, 100]);
  assert.deepEqual(shares('teal', '#10262c'), [100, 100]);
});
