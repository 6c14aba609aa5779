import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findOpener } from './openWithSystem.ts';

test('on Windows an address goes to the browser whole, whatever its query holds', () => {
  const handler = ['rundll32.exe', 'url.dll,FileProtocolHandler'];
  const cases = [
    ['https://a.test/?b=1&c=%20d,e#f', [...handler, 'https://a.test/?b=1&c=%20d,e#f']],
    ['https://a.test/?q="b c" ä', [...handler, 'https://a.test/?q=%22b%20c%22%20%C3%A4']],
    ['C:\\Users\\a b', ['explorer.exe', 'C:\\Users\\a b']],
  ] as const;
  for (const [target, command] of cases) assert.deepEqual(findOpener(target, 'win32'), command);
});
