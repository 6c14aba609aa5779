/*
 * Checks the order in which resolveTheme tries its sources for an id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveTheme, Tovrel_LIGHT } from './themes.ts';

test('an id resolves to an own scheme first, then to a built-in theme, and else to the dark one', () => {
  const own = { ...Tovrel_LIGHT, name: 'tovrel-dark' };
  assert.equal(resolveTheme('tovrel-dark', [own]).terminal, own);
  // 'Korvash-Light-2' matches because the pattern for older ids ignores case and may match
  // anywhere in the id.
  const cases = {
    'tovrel-light': 'Light',
    'Korvash-Light-2': 'Light',
    'My Default Light': 'Light',
    'korvash-dark': 'Dark',
    '': 'Dark',
  };
  for (const [id, name] of Object.entries(cases)) assert.equal(resolveTheme(id).name, name, id);
});
