/*
 * Drives a real desktop app with terminals in it and checks that what a tab shows and what its
 * programs receive stay right through resizes, reloads, moves between windows and floods of
 * output. A test starts a desktop, opens a tab, types shell lines into it and polls the screen
 * until the expected text stands there, since output arrives at its own pace. Expected text is
 * mostly chosen so that the echoed command cannot match it. Where the page itself is held up or
 * must be bypassed, a second client, a file in the shell's home or a debugging session takes its
 * place.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { BufferDelta } from '@tovrel/shared/terminals/BufferDelta.ts';
import { Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { type DesktopOptions, startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import type { Terminal } from '@xterm/xterm';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

// Awaited at the top level, so no test is registered before the display and the programs have been
// checked for.
await requireDisplay();
await requirePrograms('less', 'tmux', 'vim');

/** Each fills the screen with the numbered lines of a file that are wider than any window, above a line of its own. */
const PROGRAMS = [
  {
    name: 'vim',
    line: `vim -u NONE -n -c 'set nocp nowrap ls=2 ch=1' wide`,
    footer: 2,
    quit: [':', 'q', 'Enter'],
  },
  { name: 'less', line: 'less -S --rscroll=- wide', footer: 1, quit: ['q'] },
  {
    name: 'tmux',
    line: `tmux -S ./tmux.socket -f /dev/null new 'less -S --rscroll=- wide'`,
    footer: 2,
    quit: ['q'],
  },
];

async function fillsScreen(terminal: ShownTerminal, footer: number): Promise<void> {
  // Kept outside the poll so that a timeout can report the last screen that was read.
  let seen = '';
  await waitFor('the program to fill the screen', async () => {
    const rows = await terminal.rows();
    seen = rows.join('\n');
    const box = await terminal.view.boundingBox();
    const screen = await terminal.view.locator('.xterm-screen').boundingBox();
    // A wider gap means that the emulator has not yet been fitted to its view, so its column count
    // would be the old one. Up to 40 pixels may be left over beside the last whole column.
    if (!box || !screen || Math.abs(box.width - screen.width) > 40) return false;
    const { cols } = await terminal.size();
    // With 10 columns, index 0 gives "1 xxxxxxxx": the row must be filled to its very end.
    const isWhole = (row: string, index: number) => row === `${index + 1} `.padEnd(cols, 'x');
    return rows.slice(0, -footer).every(isWhole) && !isWhole(rows.at(-footer)!, rows.length - footer);
  }).catch(() => assert.fail(`The screen shows:\n${seen}`));
}

/**
 * Drags the tab onto the detach zone and wraps the window that this opens. The id stays the same,
 * so the old and the new driver speak of one terminal, each through its own page.
 */
async function detach(desktop: TestDesktop, { page, id }: ShownTerminal): Promise<ShownTerminal> {
  const workspace = workspaceOf(page);
  return new ShownTerminal(
    await desktop.openWindow(() => workspace.drag(workspace.tab(id), workspace.zone('detach'))),
    id,
  );
}

const KINDS = ['local', 'ssh'] as const;

/** A desktop with a new tab of that kind, and the directory in which its shell stands. */
async function startTerminal(t: TestContext, kind: (typeof KINDS)[number], options: DesktopOptions = {}) {
  if (kind === 'local') {
    const desktop = await startDesktop(t, options);
    return { desktop, terminal: await ShownTerminal.open(desktop.page), home: desktop.home.path };
  }
  const server = await startSshServer();
  // Registered before the desktop starts, so the server is closed even if that start fails.
  t.after(() => server.close());
  const { host, port, password } = server;
  const box = {
    id: 'box',
    name: 'box',
    host,
    port,
    username: 'alice',
    authMethod: 'password',
    password,
  } as const;
  // The settings stand after the spread, so for ssh they replace any that the caller passed.
  const desktop = await startDesktop(t, { ...options, settings: { connections: { ssh: [box] } } });
  return { desktop, terminal: await ShownTerminal.open(desktop.page, box.id), home: server.homeOf('alice') };
}

for (const kind of KINDS) {
  test(`full-screen programs survive a resize, a reload and a move to another window and back: ${kind}`, async (t) => {
    const { desktop, terminal } = await startTerminal(t, kind);
    // The inner printf prints one x for each of 400 arguments, as %.0s shows nothing of the
    // argument itself. The file gets 200 such lines, more than fit on the screen in both
    // directions.
    await terminal.run(`seq -f "%g $(printf 'x%.0s' $(seq 400))" 200 > wide`);

    for (const [index, { name, line, footer, quit }] of PROGRAMS.entries()) {
      await terminal.run(line);
      await fillsScreen(terminal, footer);
      for (const width of [1600, 1400]) {
        // The sizes differ from program to program: 1600 and 1400 wide for the first, 1750 and
        // 1550 for the second. Each step is thus a real change from the one before.
        await desktop.page.setViewportSize({ width: width + 150 * index, height: 700 + 60 * index });
        await fillsScreen(terminal, footer);
      }
      await desktop.reload();
      await fillsScreen(terminal, footer);
      const moved = await detach(desktop, terminal);
      await fillsScreen(moved, footer);
      // Closing the window this way runs its unload handlers, and the tab can then be selected in
      // the first window again.
      await moved.page.close({ runBeforeUnload: true });
      await terminal.select();
      await fillsScreen(terminal, footer);

      await terminal.focus();
      for (const key of quit) await desktop.page.keyboard.press(key);
      // The program has to be gone before the next command is typed, or it would take the keys
      // itself. The prompt ends in $ or, for root, in #.
      await terminal.shows(/[$#] $/m);
      // An answer that was given twice, or to a replayed question, would stand before this command.
      await terminal.run(`echo left ${name}`);
      await terminal.shows(new RegExp(`^left ${name}$`, 'm'));
    }
  });
}

test('a question is answered once, whichever windows follow the tab, and never when it is replayed', async (t) => {
  const desktop = await startDesktop(t);
  const terminal = await ShownTerminal.open(desktop.page);
  // Each read ends at a dot, without waiting for Enter or echoing. The loop prints what it read,
  // with escape characters shown as E, and then asks for the terminal's status. The emulator's
  // answer, E[0n, waits in the input and so turns up at the front of the next round's text.
  await terminal.run(
    `stty -echo -icanon; echo reading; while read -rd . typed; do echo "got \${typed//$'\\e'/E}."; printf '\\e[5nasked\\n'; done`,
  );
  let round = 0;
  // Types the round's number and a dot, and checks what stood before them: the answer to the
  // question of the round before. In round 3 a single answer reads "got E[0n3.", a double one "got
  // E[0nE[0n3.", and none "got 3.".
  const receives = async (shown: ShownTerminal, answer: string) => {
    await shown.focus();
    await shown.page.keyboard.insertText(`${++round}.`);
    const [, received] = await shown.shows(new RegExp(`^got (.*)${round}\\.\\nasked$`, 'm'));
    assert.equal(received, answer);
  };

  await terminal.shows(/^reading$/m);
  // Nothing has been asked before the first round, so nothing may precede its number.
  await receives(terminal, '');
  await receives(terminal, 'E[0n');

  // While the page loads, nobody but the host can answer.
  const client = await desktop.connect();
  const loading = Promise.withResolvers<void>();
  const context = desktop.page.context();
  // Asset requests hang until the promise is resolved, which keeps the new page from running its
  // scripts. The reload can therefore not be awaited here.
  await context.route('**/assets/**', (route) => loading.promise.then(() => route.continue()));
  const reloaded = desktop.reload();
  await desktop.page.waitForRequest('**/assets/**');
  // Read only once the new page is loading, so that the output searched below starts after this
  // point.
  const { offset } = await client.call<BufferDelta>('terminal:getBufferDelta', {
    terminalId: terminal.id,
    fromOffset: 0,
  });
  await waitFor('an answer', async () => {
    await client.call('terminal:write', { terminalId: terminal.id, data: `${++round}.` });
    const { data } = await client.call<BufferDelta>('terminal:getBufferDelta', {
      terminalId: terminal.id,
      fromOffset: offset,
    });
    // Two answers are needed. The first may be the old page's, given to the last question before
    // the reload; the second belongs to a question that was asked while no page could reply.
    return /got E.*got E/s.test(data);
  });
  loading.resolve();
  await reloaded;
  // Waits for route handlers that are still running before the test goes on.
  await context.unrouteAll({ behavior: 'wait' });
  await receives(terminal, 'E[0n');
  const moved = await detach(desktop, terminal);
  await moved.view.locator('textarea:focus').waitFor({ state: 'attached' });
  // The first round shows that the question from before the move was not answered again by the new
  // window, the second that the new window's terminal gets one answer to a fresh question.
  await receives(moved, 'E[0n');
  await receives(moved, 'E[0n');
  await moved.page.close({ runBeforeUnload: true });
  await terminal.select();
  await receives(terminal, 'E[0n');
  await receives(terminal, 'E[0n');
});

/** Asks for the colours again and again, each time with another one of the palette, once all answers are there. */
const ASKING_PROGRAM = String.raw`
import { appendFileSync } from 'node:fs';
const ANSWERS = /^\x1b]4;(\d+);rgb:[^\x1b]+\x1b\\(\x1b]10;.*\x1b]12;[^\x1b]+\x1b\\)$/;
let round = 0;
let heard = '';
const indexOf = () => 16 + (round % 240);
const ask = () => process.stdout.write('\x1b]4;' + indexOf() + ';?\x07\x1b]10;?;?;?\x07');
process.stdin.setRawMode(true).on('data', (data) => {
  heard += data;
  const [, index, colors] = ANSWERS.exec(heard) ?? [];
  if (!colors) return;
  appendFileSync('answers', (Number(index) === indexOf() ? colors : 'too late') + '\n');
  round++;
  heard = '';
  setTimeout(ask, 1);
});
ask();
`;

/** What the window's emulator says of its colours by itself. */
function askBareEmulator({ page, id }: ShownTerminal): Promise<string> {
  // Builds a second emulator of the same class with the current theme, outside the tab, and
  // collects its reply to the same colour question. This gives the expected string without the
  // host having a part in it.
  return page.evaluate(async (tabId) => {
    const Emulator = terminalRuntimes.get(tabId)!.term.constructor as typeof Terminal;
    const bare = new Emulator({ theme: { ...appStore.terminalWidgetTheme } });
    bare.open(document.body);
    let answer = '';
    bare.onData((data) => {
      answer += data;
    });
    // The callback runs once the question has been parsed, so the answer is complete before the
    // emulator is disposed of.
    await new Promise<void>((resolve) => bare.write('\x1b]10;?;?;?\x07', resolve));
    bare.dispose();
    return answer;
  }, id);
}

/**
 * Gives colours as hex, as a name and as hex with an alpha part, so the answers must agree for
 * each of these notations.
 */
const MINE = { ...Tovrel_DARK, name: 'Mine', background: '#102030', foreground: 'gold', cursor: '#ffffff80' };

test('a program that asks for colours gets each answer once, also while the window reloads, as the theme is then', async (t) => {
  const desktop = await startDesktop(t, {
    prepare(home) {
      home.write('custom-themes.json', [MINE]);
      writeFileSync(join(home.path, 'ask.mjs'), ASKING_PROGRAM);
    },
  });
  const { page, home } = desktop;
  const terminal = await ShownTerminal.open(page);
  // Asks its next question only after a full set of answers. A lost answer stops it, and the waits
  // below time out; a surplus one spoils a later set or is logged as "too late", and the
  // comparison fails.
  await terminal.run(`'${process.execPath}' ask.mjs`);
  const file = join(home.path, 'answers');
  await waitFor('an answer', () => existsSync(file));
  const answers = () => readFileSync(file, 'utf8').trimEnd().split('\n');
  const hearMore = async () => {
    const { length } = answers();
    await waitFor('more answers', () => answers().length > length + 20);
  };

  for (const themeId of ['tovrel-light', 'tovrel-dark', 'Mine']) {
    await page.evaluate((id) => appStore.setThemeId(id), themeId);
    const { length } = answers();
    for (let reload = 0; reload < 3; reload++) {
      await desktop.reload();
      await hearMore();
    }
    // Skips the first answer after the change, as its question may have been asked under the old
    // theme: with 50 lines before, it compares from the 52nd on. The rest must collapse to one
    // value.
    assert.deepEqual([...new Set(answers().slice(length + 1))], [await askBareEmulator(terminal)]);
  }
});

for (const kind of KINDS) {
  test(`after a flood that the page could not follow, and with wide characters, the screen is the host's: ${kind}`, async (t) => {
    const { desktop, terminal, home } = await startTerminal(t, kind);
    const { page, model } = desktop;
    // The sequence would keep an emulator busy for hours that scrolled as often as it says.
    const endless = '\\e[2147483647T\\n';
    // The characters take 2, 2, 2 and 1 columns, so column 8 is the next free one and the bar must
    // touch the é. A wrong width would leave a gap or overwrite something. The sum makes the
    // output, "end of 42", differ from the echoed command.
    await terminal.run(
      `seq 1500000; printf '${endless}中文😀é\\e[8G|\\n'; touch flooded; echo end of $((6*7))`,
    );
    // A page that is held up is passed over by the host.
    const debugging = await page.context().newCDPSession(page);
    await debugging.send('Debugger.enable');
    await debugging.send('Debugger.pause');
    // The file is looked for on disk because the paused page cannot show how far the shell has
    // come.
    await waitFor('the end of the flood', () => existsSync(join(home, 'flooded')));
    // Ending the debugging session lets the page run again.
    await debugging.detach();
    await terminal.shows(/^中文😀é\|\nend of 42\n.*[$#] $/m);

    // The command draft tells the model what the host's emulator shows.
    model.expect([{ call: 'terminal_command_draft', args: { command: 'true' } }]);
    await page.evaluate(
      (id) => korvash.terminal.generateCommandDraft(id, 'x', appStore.commandDraftProfileId),
      terminal.id,
    );
    // The request body is searched as JSON text, so the screen is escaped the same way and loses
    // its outer quotes.
    const screen = JSON.stringify((await terminal.rows()).join('\n').trimEnd()).slice(1, -1);
    assert.ok(JSON.stringify(model.requests.at(-1)!.body).includes(screen), screen);
  });

  test(`real keys that are a browser's shortcuts reach the shell, and so does an input method's text: ${kind}`, async (t) => {
    const { desktop, terminal } = await startTerminal(t, kind, { display: true });
    const { page, display } = desktop;
    // Raw mode turns Ctrl+C into a plain byte instead of a signal. Output is then not translated
    // either, hence the explicit carriage return. The count of 7 matches the keys sent below.
    await terminal.run(`stty raw -echo; printf 'ready\\r\\n'; head -c 7 | od -An -tx1; stty sane`);
    // Keys sent before raw mode is on would act on the shell.
    await terminal.shows(/^ready$/m);
    await display.xdotool('key', ...[...'cwrktn', 'slash'].map((name) => `ctrl+${name}`));
    // Ctrl with a letter sends its place in the alphabet: c is 3, w is 23, or 17 in hex. The slash
    // gives 1f.
    await terminal.shows(/03 17 12 0b 14 0e 1f\n.*[$#] $/m);
    assert.equal(page.context().pages().length, 1);
    assert.equal(await page.getByRole('dialog').count(), 0);

    await terminal.run('clear; cat');
    await terminal.shows(/^\s*$/);
    const input = await page.context().newCDPSession(page);
    await page.keyboard.type('ab');
    await terminal.view.locator('.xterm-rows').getByText('ab').waitFor();
    const cursor = (await terminal.view.locator('.xterm-cursor').boundingBox())!;
    await input.send('Input.imeSetComposition', { text: 'zhongwen', selectionStart: 8, selectionEnd: 8 });
    const composed = (await terminal.view.locator('textarea').boundingBox())!;
    // The text being composed must stand at the cursor, and its eight letters must not be squeezed
    // into fewer than about eight cells.
    assert.ok(Math.hypot(composed.x - cursor.x, composed.y - cursor.y) < 3);
    assert.ok(composed.width > 7 * cursor.width);
    await input.send('Input.insertText', { text: '中文' });
    await terminal.view.locator('.xterm-rows').getByText('文').waitFor();
    assert.equal((await terminal.rows())[0], 'ab中文');
    const after = (await terminal.view.locator('.xterm-cursor').boundingBox())!;
    // Two wide characters move the cursor by four columns.
    assert.equal(Math.round((after.x - cursor.x) / cursor.width), 4);
  });
}

test("a tab that is given a closed tab's id shows its own screen", async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  await ShownTerminal.open(page);
  const client = await desktop.connect();
  const config = { type: 'local', id: 'local-2', title: 'Two', cols: 80, rows: 24 };
  const open = () => client.call<{ id: string }>('terminal:createTab', { config });
  const terminal = new ShownTerminal(page, (await open()).id);
  await terminal.select();
  await terminal.run('seq 7000 7100');
  await terminal.shows(/^7100$/m);
  await page.evaluate((id) => appStore.closeTab(id), terminal.id);
  // The answer is ignored, as the same config is meant to yield the same id, which the existing
  // driver goes on using.
  await open();
  await terminal.select();
  await terminal.run('echo new$((1+1))');
  const { input } = await terminal.shows(/^new2$/m);
  // The match's input is the whole text that was searched, so nothing of the closed tab may be
  // left in it.
  assert.doesNotMatch(input, /7100/);
});

test('what was drawn at another width, or long ago by a full-screen program, outlasts the page', async (t) => {
  const desktop = await startDesktop(t);
  const terminal = await ShownTerminal.open(desktop.page);
  // The words make 619 characters, which wrap at a different place in each width.
  await terminal.run(`echo ${Array.from({ length: 90 }, (_, index) => `word${index}`).join(' ')}`);
  // Shells find out in this way whether their prompt would begin within a line.
  await terminal.run(`printf '%%%*s\\r \\rprompt\\n' $((COLUMNS-1)) ''; echo end`);
  await terminal.shows(/^end$/m);
  const expected = await terminal.lines();
  // The last line is the shell's new prompt, so the two before it are compared.
  assert.deepEqual(expected.slice(-3, -1), ['prompt', 'end']);

  await desktop.page.setViewportSize({ width: 1300, height: 900 });
  await desktop.reload();
  await terminal.shows(/^end$/m);
  assert.deepEqual(await terminal.lines(), expected);
  const moved = await detach(desktop, terminal);
  await moved.shows(/^end$/m);
  assert.deepEqual(await moved.lines(), expected);

  // The first window hears all that the second one's wider terminal is sent.
  await moved.run(`printf '%%%*s\\r \\rprompt\\n' $((COLUMNS-1)) ''; echo back`);
  await moved.shows(/^back\n.*[$#] $/m);
  const later = await moved.lines();
  await moved.page.close({ runBeforeUnload: true });
  await terminal.select();
  await terminal.shows(/^back\n.*[$#] $/m);
  assert.deepEqual(await terminal.lines(), later);

  // The word "frame" is drawn once on the alternate screen, followed by over 400,000 bytes that
  // only rewrite row 3. A replay of just the latest output would lose it. The final read keeps the
  // prompt from appearing.
  await terminal.run(`printf '\\e[?1049h\\e[H\\e[2Jframe'; seq -f $'\\e[3Hcount %g' 30000; read`);
  await terminal.shows(/^frame\n\ncount 30000$/m);
  await desktop.reload();
  await terminal.shows(/^frame\n\ncount 30000$/m);
});

test('whoever types gets the lines for their own screen, also after a remote client with a small one', async (t) => {
  const desktop = await startDesktop(t);
  const terminal = await ShownTerminal.open(desktop.page);
  const { cols, rows } = await terminal.size();
  const phone = await desktop.connect();
  // The size is reported rows first, so 40 columns by 10 rows reads "10 40".
  await phone.call('terminal:resize', { terminalId: terminal.id, cols: 40, rows: 10 });
  await phone.call('terminal:write', { terminalId: terminal.id, data: 'stty size\r' });
  await terminal.shows(/^10 40$/m);
  // Typing in the window, with no resize of it, must bring back the size measured at the start.
  await terminal.run('stty size');
  await terminal.shows(new RegExp(`^${rows} ${cols}$`, 'm'));
});
