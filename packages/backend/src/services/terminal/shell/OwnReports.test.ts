import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OwnReports } from './OwnReports.ts';

const precmd = (fields: string, cwd = '') =>
  `\x1b]1337;korvash_precmd;ec=0;${fields}cwd_b64=${Buffer.from(cwd).toString('base64')}\x07`;
const preexec = (fields: string) => `\x1b]1337;korvash_preexec;${fields}\x07`;

function read(chunks: readonly string[], shell?: number) {
  const directories: (string | undefined)[] = [];
  const reports = new OwnReports(({ cwd }) => directories.push(cwd), shell);
  return { passed: chunks.map((chunk) => reports.filter(chunk)), directories };
}

test('passes all output on and tells each directory once, wherever the chunks are split', () => {
  const text = `out\x1b[1mput${precmd('', '/first ä')}more\x1b${precmd('', '/second')}tail`;
  for (let split = 0; split <= text.length; split++) {
    const chunks = [text.slice(0, split), text.slice(split, split + 3), text.slice(split + 3)];
    const { passed, directories } = read(chunks);
    assert.deepEqual([passed.join(''), directories], [text, ['/first ä', '/second']], `split at ${split}`);
  }
});

test('takes out the reports of other shells, and what the shell itself has reported before', () => {
  const own = [precmd('s=7;n=0;', '/home'), preexec('s=7;n=1;')];
  const printed = [
    ...[precmd('s=8;n=1;', '/other'), precmd('n=1;', '/other'), preexec('s=8;n=2;')],
    ...[precmd('s=7;n=0;', '/old'), preexec('s=7;n=1;')],
  ];
  const { passed, directories } = read([...own, `log${printed.join('')}end`, precmd('s=7;n=1;', '/new')]);
  assert.deepEqual(passed.slice(2), ['logend', precmd('s=7;n=1;', '/new')]);
  assert.deepEqual(directories, ['/home', '/new']);
});

test('the shell vouches for nothing that a text has begun or said before it, wherever the chunks are split', () => {
  const begun = precmd('', '/forged').replace('\x07', ';');
  const own = precmd('s=7;n=0;', '/own');
  for (const [text, passed] of [
    [begun + own],
    [`${begun}s=7\x1b\\tail${own}`],
    [`${begun}s=7\u009ctail${own}`],
    [`\x1b]0;title${own}`],
    [precmd('s=1;n=0;', '/forged') + own, own],
  ] as const) {
    for (let split = 0; split <= text.length; split++) {
      const result = read([text.slice(0, split), text.slice(split, split + 3), text.slice(split + 3)], 7);
      assert.deepEqual([result.directories, result.passed.join('')], [['/own'], passed ?? text], text);
    }
  }
});

test('puts a long directory together that comes ahead of its prompt', () => {
  const encoded = `cwd_b64=${Buffer.from('/long/ä'.repeat(40)).toString('base64')}`;
  const parts = encoded.match(/.{1,150}/g)!.map((part) => `\x1b]1337;korvash_path;s=7;n=0;${part}\x07`);
  const { passed, directories } = read([...parts, precmd('s=7;n=0;').replace(';cwd_b64=', '')]);
  assert.deepEqual(
    [directories, passed.join('').match(/korvash_\w+/g)],
    [['/long/ä'.repeat(40)], ['korvash_precmd']],
  );
});

test('a marker without an end holds back a bounded text, and none after it is lost', () => {
  const endless = Array.from({ length: 20 }, () => `${precmd('').slice(0, -1)}${'x'.repeat(1000)}`);
  const { passed, directories } = read([...endless, '\x07', precmd('', '/after')]);
  assert.ok(passed.join('').length > endless.join('').length - 8192);
  assert.equal(directories.at(-1), '/after');
});
