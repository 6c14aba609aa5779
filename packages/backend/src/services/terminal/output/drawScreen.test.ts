import assert from 'node:assert/strict';
import { test } from 'node:test';
import xterm from '@xterm/headless';
import { drawScreen } from './drawScreen.ts';
import { begunSequence } from './outputText.ts';

const SIZE = { cols: 12, rows: 4 };

async function emulatorWith(...output: string[]): Promise<xterm.Terminal> {
  const terminal = new xterm.Terminal({ ...SIZE, scrollback: 50, allowProposedApi: true });
  for (const text of output) await new Promise<void>((resolve) => terminal.write(text, resolve));
  return terminal;
}

/** Everything that a user can see, row by row. */
function look({ buffer, cols }: xterm.Terminal): string[] {
  const rows = [buffer.normal, buffer.alternate].flatMap((screen) =>
    Array.from({ length: screen.length }, (_, index) => {
      const line = screen.getLine(index)!;
      const cells = Array.from({ length: cols }, (_, column) => {
        const cell = line.getCell(column)!;
        const background = `${cell.getBgColorMode()}:${cell.getBgColor()}`;
        if (!cell.getChars().trim()) return background;
        const style = [cell.isBold(), cell.isItalic(), cell.isUnderline(), cell.isInverse()].map(Number);
        return `${cell.getChars()} ${cell.getFgColorMode()}:${cell.getFgColor()} ${background} ${style}`;
      });
      return `${line.isWrapped} ${cells.join('|')}`;
    }),
  );
  return [...rows, `${buffer.active.type} ${buffer.active.cursorX},${buffer.active.cursorY}`];
}

test('a new emulator goes on from any place in the output as if it had seen all of it', async () => {
  const cases: Record<string, string> = {
    'wrapped lines': `one\r\n${'0123456789'.repeat(4)}\r\n\x1b[42m${'blue'.repeat(7)}\x1b[m end\r\n\r\n${'x'.repeat(24)}`,
    'wide characters': '中文中文中文中文中文中文 a中文中文中文\r\n$ ',
    'colours and styles':
      '\x1b[1;31mred\x1b[38;5;200m\x1b[3mpink\x1b[48;2;1;2;3;4:3mrgb\x1b[0;7mturned\x1b[27m\r\n\x1b[94;103m\x1b[K bar\x1b[m\r\n.',
    'a link': 'see \x1b]8;;https://a.example/\x07the page\x1b]8;;\x1b\\ here',
    frames: '\x1b(0lqk\x1b(B a\r\n\x1b)0\x0emqj\x0f b',
    'a full-screen program':
      '$ vi\r\n\x1b[?1049h\x1b[H\x1b[44m\x1b[2Jtitle\x1b[m\x1b[2;3r\x1b[3;1Ha\r\nb\r\nc\x1b[r\x1b[4;9H\x1b(0lqqk\x1b(B\x1b[2;2H!\x1b[?1049l\r\nback',
  };
  for (const [name, output] of Object.entries(cases)) {
    const expected = look(await emulatorWith(output));
    for (let end = 0; end <= output.length; end++) {
      const shown = output.slice(0, end);
      const drawn = drawScreen(await emulatorWith(shown)) + begunSequence(shown);
      assert.deepEqual(look(await emulatorWith(drawn, output.slice(end))), expected, `${name}, from ${end}`);
    }
  }
});

test('a wide character that a narrowed screen has cut in two pushes out no line', async () => {
  const narrowed = await emulatorWith('one\r\n中文中文');
  narrowed.resize(5, 4);
  const drawn = new xterm.Terminal({ cols: 5, rows: 4, allowProposedApi: true });
  await new Promise<void>((resolve) => drawn.write(drawScreen(narrowed), resolve));
  const rows = [0, 1, 2].map((row) => drawn.buffer.normal.getLine(row)?.translateToString(true));
  assert.deepEqual(rows, ['one', '中文', '']);
});
