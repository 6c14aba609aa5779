// How long a start takes until the panels are drawn: empty, with years of chats, long ones open and many tabs, and for a bare
// window.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { ChatHistoryService } from '@tovrel/backend/services/history/ChatHistoryService.ts';
import { HistorySqliteStore } from '@tovrel/backend/services/history/HistorySqliteStore.ts';
import { resolveHistoryStoragePaths } from '@tovrel/backend/services/history/storagePaths.ts';
import { UIHistoryService } from '@tovrel/backend/services/history/UIHistoryService.ts';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { DesktopHome } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';

const ROUNDS = 5;
const STORED_CHATS = 5000;
const OPEN_CHATS = 100;
/** Together the open chats hold 300 MB. */
const COMMANDS_PER_OPEN_CHAT = 100;
/**
 * A line has 52 characters, so one output has 31,200. Over 100 chats with 100 commands each, that
 * gives 312 million.
 */
const OUTPUT = '14:09:41 web-01 api[48211]: no space left on device\n'.repeat(600);
const MESSAGES_PER_CHAT = 20;
const TABS = 50;

const MAX_RATIO_TO_BARE = 2;
const MAX_RATIO_TO_EMPTY = 1.5;

function storeChats({ userDataDir }: DesktopHome): void {
  const store = new HistorySqliteStore({ filePath: resolveHistoryStoragePaths(userDataDir).sqliteDbPath });
  // Both services write to the same store: one the messages of the agent, the other the events
  // that the window shows.
  const [chats, views] = [new ChatHistoryService({ store }), new UIHistoryService({ store })];
  for (let chat = 0; chat < STORED_CHATS; chat++) {
    const id = `chat-${chat}`;
    const messages = new Map<string, ChatMessage>();
    for (let turn = 0; turn < MESSAGES_PER_CHAT; turn++) {
      const [messageId, content] = [`${id}-${turn}`, `How full is disk ${turn} of host ${chat}? `.repeat(5)];
      messages.set(messageId, { type: 'human', data: { content } });
      views.recordEvent(id, { type: 'user_input', messageId, content, inputKind: 'normal' });
    }
    // The condition on the chat holds for the first 100 alone, so chats from number 100 on get
    // their questions but no commands.
    for (let index = 0; chat < OPEN_CHATS && index < COMMANDS_PER_OPEN_CHAT; index++) {
      const commandId = `${id}-command-${index}`;
      // Both events carry the same ids, which ties the finish and its output to the command that
      // was started.
      const command = { messageId: commandId, commandId, command: 'journalctl', tabName: 'web-01' };
      views.recordEvent(id, { type: 'command_started', ...command, isNowait: false });
      views.recordEvent(id, { type: 'command_finished', ...command, exitCode: 0, outputDelta: OUTPUT });
    }
    chats.saveSession({ id, title: `Host ${chat}`, messages, lastCheckpointOffset: 0 });
    views.flush(id);
  }
  // The views write through the store, so they are disposed of before it is closed.
  views.dispose();
  store.close();
}

async function openChatsAndTabs({ page }: TestDesktop): Promise<void> {
  for (let chat = 0; chat < OPEN_CHATS; chat++) {
    // The chats opened are chat-0 to chat-99, the same ones that were given commands. The inner
    // void keeps the call's result from being sent back out of the page.
    await page.evaluate(async (id) => void (await appStore.openChatSessionFromHistory(id)), `chat-${chat}`);
  }
  // Counting begins at the tabs that already exist: with one there, tab-1 to tab-49 are added,
  // which makes 50.
  for (let tab = (await page.evaluate(() => korvash.terminal.list())).terminals.length; tab < TABS; tab++) {
    await page.evaluate(
      (id) => korvash.terminal.createTab({ type: 'local', id, title: id, cols: 80, rows: 24 }),
      `tab-${tab}`,
    );
  }
}

/** Until the moment that the page itself has noted, so that the measuring program's own delays do not count. */
async function timeStart(desktop: TestDesktop): Promise<number> {
  // This must be the wall clock, because the page's moment is put together from timeOrigin and is
  // wall-clock time as well. A performance.now() of this process would have another zero.
  const start = Date.now();
  await desktop.start();
  const ready = await desktop.page.evaluate(
    () => performance.timeOrigin + performance.getEntriesByName('store-ready')[0]!.startTime,
  );
  await desktop.stop();
  return ready - start;
}

/** A Node.js process that does nothing but open an application window of the same browser, until its page has run. */
async function timeBareWindow({ environment: env, path }: DesktopHome): Promise<number> {
  // Any path gets the same small page, whose script then asks for /ran. That request proves that
  // the window has loaded the page and run its script.
  const server = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end('<script>fetch("/ran")</script>'),
  );
  // Port 0 lets the system choose a free one, which is known only once the server listens; the
  // flags below need it.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // The listener is in place before the browser is spawned, so the request cannot be missed.
  const ran = new Promise((resolve) => server.on('request', ({ url }) => url === '/ran' && resolve(url)));
  // The debugging pipe uses file descriptors 3 and 4, which the program below opens as the last
  // two entries of its stdio. Chromium refuses to run as root with its sandbox, hence the extra
  // flags for user 0; getuid does not exist on Windows.
  const flags = [
    `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    `--user-data-dir=${join(path, 'bare')}`,
    '--no-first-run',
    '--remote-debugging-pipe',
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ];
  // The flags go into the source as JSON, which is also a valid array literal. The process ends
  // when the browser does and passes a SIGTERM on to it, so once this process has exited the
  // browser is gone too.
  const program = `
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'];
    const browser = require('node:child_process').spawn(process.env.TOVREL_BROWSER, ${JSON.stringify(flags)}, { stdio });
    browser.on('exit', () => process.exit());
    process.on('SIGTERM', () => browser.kill());`;
  const start = Date.now();
  const bare = spawn(process.execPath, ['-e', program], { env });
  await ran;
  // The time is taken before the shutdown, which is not part of a start.
  const duration = Date.now() - start;
  bare.kill();
  await once(bare, 'exit');
  server.close();
  return duration;
}

await using cleanUp = new AsyncDisposableStack();
const run = { after: (close: () => unknown) => cleanUp.defer(async () => void (await close())) };
const empty = await startDesktop(run, { display: true });
// The first start of this home is not timed; the rounds start it again from what it has left
// behind.
await empty.stop();
const full = await startDesktop(run, { display: true, prepare: storeChats });
await openChatsAndTabs(full);
await full.restart();
/**
 * Sessions without messages are left out, so an empty chat that is also open does not upset the
 * count.
 */
const restored = await full.page.evaluate(() => [
  appStore.chat.sessions.filter(({ messagesCount }) => messagesCount > 0).length,
  appStore.terminalTabs.length,
]);
// Had the restart not brought everything back, the full start would be measured on less than it
// claims, so the benchmark stops here instead.
assert.deepEqual(restored, [OPEN_CHATS, TABS]);
await full.stop();
// This result is dropped. The run creates the browser profile that the rounds then reuse, so no
// round pays for its creation.
await timeBareWindow(empty.home);

// They take turns, so that all three meet the same machine.
const rounds: number[][] = [];
for (let round = 0; round < ROUNDS; round++) {
  // The order is that of the columns read by median: bare, empty, full. The awaits run one after
  // another, so no two starts overlap.
  rounds.push([await timeBareWindow(empty.home), await timeStart(empty), await timeStart(full)]);
}
/**
 * Five rounds put the middle at index 5 >> 1 = 2, the third of the sorted times, so one or two
 * slow starts do not move it.
 */
const median = (column: number) =>
  Math.round(rounds.map((times) => times[column]!).sort((a, b) => a - b)[ROUNDS >> 1]!);
const [bareMs, emptyMs, fullMs] = [median(0), median(1), median(2)];
console.log(`bare window ${bareMs} ms, empty ${emptyMs} ms, full ${fullMs} ms`);
console.log(
  `empty: ${(emptyMs / bareMs).toFixed(2)} times the bare window (at most ${MAX_RATIO_TO_BARE}); full: ${(fullMs / emptyMs).toFixed(2)} times the empty (at most ${MAX_RATIO_TO_EMPTY})`,
);
// Each start is judged against the next smaller one: with 400 ms for the bare window the empty
// start may take 800, and with an empty start of 700 the full one may take 1050.
if (emptyMs > MAX_RATIO_TO_BARE * bareMs || fullMs > MAX_RATIO_TO_EMPTY * emptyMs) process.exitCode = 1;
