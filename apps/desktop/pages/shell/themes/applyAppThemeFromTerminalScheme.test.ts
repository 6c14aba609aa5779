/*
 * Applies terminal schemes to a map in place of the root element's style, then reads back the
 * variables. The expected values come from the token sheet, from fixed colours or from a contrast
 * limit. Several schemes can be applied in turn to one map, which shows whether a later scheme
 * clears what an earlier one has set.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { contrast, mix } from '@tovrel/shared/themes/colors.ts';
import { type TerminalScheme, Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { applyAppThemeFromTerminalScheme } from './applyAppThemeFromTerminalScheme.ts';

/** The root element's variables after the dark scheme with each of the changes in turn. */
function variablesAfter(...changes: Partial<TerminalScheme>[]): Map<string, string | null> {
  // One map serves all the changes, so a variable that is neither set again nor removed keeps its
  // earlier value.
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
  // Without this the loop below would pass on a sheet in which the pattern finds nothing.
  assert.ok(declared.length > 20);
  for (const [, name, value] of declared) assert.equal(applied.get(name), value, name);
});

test('surfaces are derived from a background of the user, and equal one that cannot be read', () => {
  const surfaces = (background: string) =>
    ['--color-surface', '--color-surface-2', '--color-surface-raised', 'color-scheme'].map((name) =>
      variablesAfter({ background }).get(name),
    );
  // A dark background gets lighter surfaces, #0d0d10 giving #19191c, and a light one darker
  // surfaces, #fafafa giving #f5f5f5. The word "black" is no hex colour, so it comes back
  // unchanged.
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

test("every text of a user's scheme can be read, also selected, however soft the scheme is", () => {
  const schemes = [
    { foreground: '#839496', background: '#002b36' },
    { foreground: '#657b83', background: '#fdf6e3' },
    { foreground: '#d8dee9', background: '#2e3440' },
  ];
  for (const scheme of schemes) {
    const variables = variablesAfter(Tovrel_DARK, scheme);
    const texts = [...variables].filter(([name]) => name.startsWith('--text-'));
    // Nine is the number of text variables; a missing one would otherwise go unchecked.
    assert.equal(texts.length, 9);
    // Text is held against a selected surface, the surface with 12 % of the accent mixed in.
    const selected = mix(variables.get('--color-surface')!, variables.get('--color-primary')!, 0.12);
    for (const [name, color] of texts) assert.ok(contrast(color!, selected) >= 4.5, `${name} ${color}`);
    const button = contrast(variables.get('--color-on-primary')!, variables.get('--color-primary')!);
    assert.ok(button >= 4.5, String(button));
  }
  // The tokens' own mixes hold for a built-in scheme again, and for colours that only the browser can read.
  for (const change of [{}, { foreground: 'teal', background: '#10262c' }]) {
    // The soft scheme sets --text-3 first, so its absence proves that the second scheme has
    // removed it.
    assert.equal(variablesAfter(schemes[0], change).has('--text-3'), false);
  }
});
