import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { HeadlessScreen, SCROLLBACK_SIZE } from './HeadlessScreen.ts';

const show = (screen: HeadlessScreen, text: string) => {
  screen.write(text);
  return new Promise<void>((resolve) => screen.afterWrites(resolve));
};

test('what a full-screen program has left beyond the edge of a narrowed screen is not read', async () => {
  const screen = new HeadlessScreen({ cols: 6, rows: 2 }, () => {});
  await show(screen, '\x1b[?1049h\x1b[Hxxxxxx');
  screen.resize({ cols: 4, rows: 2 });
  await show(screen, '\x1b[H\x1b[Jyyyy');
  assert.deepEqual(screen.lastRows(2), ['yyyy', '']);
});

test('accents and emoji stay with their letters at each new width', async () => {
  const screen = new HeadlessScreen({ cols: 30, rows: 12 }, () => {});
  const line = 'e\u0301_n\u0303_\u26a0\ufe0f_\u2764\ufe0f_\u6f22_'.repeat(8);
  await show(screen, `${line}\r\n`);
  for (const cols of [29, 23, 40, 17, 31]) {
    screen.resize({ cols, rows: 12 });
    assert.equal(screen.textBetween(0, screen.cursorLine - 1), line, `${cols} columns`);
  }
});

test('a sequence that asks for more repetitions than the screen has room for stops nobody', async () => {
  const most = 2 ** 31 - 1;
  const accents = '\u0301'.repeat(10_000);
  const cases: [name: string, output: string, rows: string[]][] = [
    ['scroll up', `\x1b[${most}S`, ['', '', '']],
    ['scroll down', `\x1b[${most}T`, ['', '', '']],
    ['insert lines', `\x1b[2H\x1b[${most}L`, ['one', '', '']],
    ['delete lines', `\x1b[2H\x1b[${most}M`, ['one', '', '']],
    ['next tab stops', `\x1b[H\x1b[${most}Ix`, ['one            x', 'two', 'three']],
    ['last tab stops', `\x1b[${most}Zx`, ['one', 'two', 'xhree']],
    ['repeat', `\x1b[Hx\x1b[${most}b`, ['x'.repeat(16), 'x'.repeat(16), 'x']],
    ['repeat within the screen', '\x1b[Hx\x1b[40b', ['x'.repeat(16), 'x'.repeat(16), `${'x'.repeat(9)}`]],
    ['repeat many accents', `\x1b[3Hx${accents}\x1b[${most}b\x1b[H\x1b[J`, ['', '', '']],
  ];
  for (const [name, output, rows] of cases) {
    const screen = new HeadlessScreen({ cols: 16, rows: 3 }, () => {});
    await show(screen, `one\r\ntwo\r\nthree${output}`);
    assert.deepEqual(screen.lastRows(3), rows, name);
  }
});

test('programs learn the colours that a window shows, with what they have made of them, and nothing where none does', async () => {
  const answers: string[] = [];
  const screen = new HeadlessScreen(
    { cols: 80, rows: 24 },
    () => {},
    (answer) => answers.push(answer),
  );
  const say = async (output: string) => {
    await show(screen, output);
    return answers.splice(0).join('').replaceAll('\x1b\\', ' ').replaceAll('\x1b]', '').trimEnd();
  };
  const white = { r: 255, g: 255, b: 255 };
  const look = { cursorStyle: 'bar', cursorBlink: true } as const;
  assert.equal(await say('\x1b]11;?\x07'), '');
  screen.useLook({
    ...look,
    colors: { 1: { r: 220, g: 38, b: 38 }, 256: { r: 0, g: 0, b: 10 }, 257: white },
  });
  const cases: [output: string, answer: string][] = [
    ['\x1b]10;?;?\x07', '10;rgb:0000/0000/0a0a 11;rgb:ffff/ffff/ffff'],
    [
      '\x1b]4;1;?;200;?;244;?\x07',
      '4;1;rgb:dcdc/2626/2626 4;200;rgb:ffff/0000/d7d7 4;244;rgb:8080/8080/8080',
    ],
    ['\x1b]11;#ff8000\x07\x1b]4;1;rgb:12/34/56\x07\x1bc\x1b]11;?\x07', '11;rgb:ffff/8080/0000'],
    ['\x1b]104\x07\x1b]4;1;?\x07\x1b]11;?\x07', '4;1;rgb:dcdc/2626/2626 11;rgb:ffff/8080/0000'],
    ['\x1bP$q q\x1b\\', '\x1bP1$r5 q'],
  ];
  for (const [output, answer] of cases) assert.equal(await say(output), answer);
  assert.ok(screen.draw().data.endsWith('\x1b]11;rgb:ffff/8080/0000\x1b\\'));
  screen.useLook({ ...look, colors: { 257: white } });
  assert.equal(await say('\x1b]11;?\x07'), '11;rgb:ffff/ffff/ffff');
});

test('erasing up to the last cell of a new screen ends no emulator', async () => {
  for (const erase of ['1J', '?1J']) {
    const screen = new HeadlessScreen({ cols: 6, rows: 2 }, () => {});
    await show(screen, `one\x1b[2;6H\x1b[${erase}\x1b[Htwo`);
    assert.deepEqual(screen.lastRows(2), ['two', '']);
  }
});

test('of a flood of links only the latest stay, as each one costs time at every new line', async () => {
  const screen = new HeadlessScreen({ cols: 80, rows: 24 }, () => {});
  const links = Array.from({ length: 5000 }, (_, index) => `\x1b]8;;file:///${index}.txt\x07a`);
  await show(screen, `${links.join('')}\x1b]8;;\x07`);
  const { data } = screen.draw();
  assert.ok(data.includes('file:///4999.txt') && data.includes('file:///4000.txt'));
  assert.ok(!data.includes('file:///0.txt') && !data.includes('file:///2000.txt'));
});

test('a few bytes that cost much work are shown in steps, between which other tabs have their turn', async () => {
  const screen = new HeadlessScreen({ cols: 80, rows: 24 }, () => {});
  let isShown = false;
  screen.write('\x1bc'.repeat(20_000));
  screen.afterWrites(() => {
    isShown = true;
  });
  for (let turn = 0; turn < 2; turn++) await setImmediate();
  assert.equal(isShown, false);
  screen.dispose();
});

test('nothing stands below the last line, also once the oldest ones have gone', async () => {
  const screen = new HeadlessScreen({ cols: 6, rows: 2 }, () => {});
  await show(screen, 'line\r\n'.repeat(SCROLLBACK_SIZE + 10));
  assert.equal(screen.textBetween(screen.cursorLine + 1, screen.cursorLine + 1), '');
});
