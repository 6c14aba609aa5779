/*
 * Exercises the store through a live MobX reader, then walks both translation tables and calls
 * each function found in them. Neither test needs a DOM or a window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { autorun } from 'mobx';
import { I18nStore } from './I18nStore.ts';
import { en, zh } from './translations.ts';

test('a reader follows the locale, and only "zh-CN" is Chinese', () => {
  const i18n = new I18nStore();
  const seen: string[] = [];
  const stop = autorun(() => seen.push(i18n.t.layout.listPanelChatMessages(1)));
  // Four calls give only two further entries: 'zh' and 'zh-cn' leave `t` at the English table, so
  // the computed value is unchanged and the reader does not run again. 'zh-CN' switches to
  // Chinese, and the empty string falls back to English.
  for (const locale of ['zh', 'zh-cn', 'zh-CN', '']) i18n.setLocale(locale);
  stop();
  assert.deepEqual(seen, ['1 message', '1 条消息', '1 message']);
});

test('every formatter shows all its values in both languages', () => {
  const check = (group: object, path: string): void => {
    for (const [key, leaf] of Object.entries(group)) {
      if (typeof leaf === 'object') check(leaf, `${path}.${key}`);
      if (typeof leaf !== 'function') continue;
      // `leaf.length` is the number of declared parameters, so one parameter gets 71 and two get
      // 71 and 93. The numbers differ, so a formatter that shows its first value twice and drops
      // the second fails. `includes` turns the number into text before it searches.
      const values = [71, 93].slice(0, leaf.length);
      for (const value of values) assert.ok(leaf(...values).includes(value), `${path}.${key}`);
    }
  };
  check(en, 'en');
  check(zh, 'zh');
});
