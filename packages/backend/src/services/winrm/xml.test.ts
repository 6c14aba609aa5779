import assert from 'node:assert/strict';
import { test } from 'node:test';
import { allElements, escapeXml, firstText, parseXml } from './xml.ts';

test('elements are found by their local name, with their text and their markup', () => {
  const root = parseXml(
    `\uFEFF<?xml version="1.0"?><!-- <a> --><s:Body xmlns:s='x>y'>
      <a:Item w:Name = "1 &lt; 2" Other='"'>a &amp;&#10;&#x1F600;<![CDATA[<b>&amp;]]></a:Item><item/>
    </s:Body >\n`,
  );
  const [item, empty] = allElements(root, 'ITEM');
  assert.deepEqual(
    [...item.attributes],
    [
      ['Name', '1 < 2'],
      ['Other', '"'],
    ],
  );
  assert.equal(item.text, 'a &\n😀<b>&amp;');
  assert.equal(firstText(root, 'item'), 'a &amp;&#10;&#x1F600;<![CDATA[<b>&amp;]]>');
  assert.equal(empty.text, '');
  assert.equal(parseXml(`<a>${escapeXml(`<'&amp;"]]>`)}</a>`).text, `<'&amp;"]]>`);
});

test('what is not well formed is refused, and so are document types', () => {
  const documents = [
    '',
    'text',
    '<a>',
    '<a></b>',
    '</a>',
    '<a/><a/>',
    '<a/>text',
    '<a b=c></a>',
    '<a><!-- -- --></a>',
    '<!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>',
    '<a>'.repeat(1000) + '</a>'.repeat(1000),
  ];
  for (const document of documents) assert.throws(() => parseXml(document), /not well formed/, document);
});
