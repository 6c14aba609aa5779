import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HeadlessScreen } from './HeadlessScreen.ts';

test('a program with a line editor is not taken for that of an old bash, which does not tell that it runs one', async () => {
  const screen = new HeadlessScreen({ cols: 80, rows: 24 }, () => {});
  screen.signs.ownShell = 7;
  const [prompt, editorOn, editorOff] = ['\x1b]1337;korvash_precmd;s=7\x07$ ', '\x1b[?2004h', '\x1b[?2004l'];
  const hasLineEditorAfter = async (output: string) => {
    screen.write(output);
    await new Promise<void>((resolve) => screen.afterWrites(resolve));
    return screen.signs.hasLineEditor;
  };
  assert.equal(await hasLineEditorAfter(prompt), false);
  screen.signs.noteInput('vim\r');
  assert.equal(await hasLineEditorAfter(`vim\r\n${editorOn}${editorOff}${prompt}`), false);
  assert.equal(await hasLineEditorAfter(editorOn), true);
});

test("a text in the spelling of another terminal does not report for the tab's shell", async () => {
  const screen = new HeadlessScreen({ cols: 80, rows: 24 }, () => {});
  screen.signs.ownShell = 7;
  const capture = screen.signs.captureNextLine();
  const report = (event: string, shell: number) => `\u009d1337;korvash_${event};s=${shell};n=1\u009c`;
  capture.lineBegins(0);
  screen.write(`${report('preexec', 7)}out\r\n${report('precmd', 8)}put\r\n${report('precmd', 7)}$ `);
  await new Promise<void>((resolve) => screen.afterWrites(resolve));
  assert.equal(capture.read()?.text, 'out\nput');
});
