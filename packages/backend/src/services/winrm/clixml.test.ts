import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeClixmlString, objectText } from './clixml.ts';
import { parseXml } from './xml.ts';

test('a value is a text, and so is what an object says of itself', () => {
  const cases: [clixml: string, text: string][] = [
    ['<S>x &lt; y_x000D__x000A_z _x005F_x0041_ _xD83D__xDE00_</S>', 'x < y\r\nz _x0041_ 😀'],
    ['<I32>42</I32>', '42'],
    [
      '<Obj RefId="0"><TN RefId="0"><T>T</T></TN><ToString>notepad</ToString><Props><S N="Id">1</S></Props></Obj>',
      'notepad',
    ],
    ['<Obj RefId="0"><DCT /></Obj>', ''],
  ];
  for (const [clixml, text] of cases) assert.equal(objectText(parseXml(clixml)), text, clixml);
});

test('a script arrives as it was written', () => {
  for (const script of ['"a" & \'b\' < _x0041_ _x', '\x1b[31m\0\x1f', 'one\r\n\ttwo']) {
    const encoded = encodeClixmlString(script);
    assert.equal(objectText(parseXml(`<S>${encoded}</S>`)), script);
    // The host's XML reader would drop it.
    assert.ok(!encoded.includes('\r'));
  }
});
