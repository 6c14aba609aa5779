// Whether the chat stays quick under a long answer, a long transcript and a long history.
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { chatOf } from '../apps/desktop/tests/drivers/chatDriver.ts';

const FRAME_BUDGET_MS = 50;
/**
 * The text built from this is rounded up to whole sections, so it is slightly longer than 65,536
 * characters. In 2000 chunks that makes 33 characters a chunk and 132 a frame, or just under 500
 * frames.
 */
const ANSWER_LENGTH = 64 * 1024;
const CHUNKS = 2000;
const CHUNKS_PER_FRAME = 4;
const SECTION = `## Step\n\nThe **journal** on \`web-01\` has grown, so we trim it and [look again](https://example.test).\n
- first point\n- second point\n\n\`\`\`sh\njournalctl --vacuum-size=2G\ndf -h /\n\`\`\`\n
| Mount | Use |\n|---|---|\n| / | 100% |\n| /srv | 27% |\n\n`;
const ANSWER = SECTION.repeat(Math.ceil(ANSWER_LENGTH / SECTION.length));
const LONG_TABLE = `| Host | Use | State |\n|---|--:|---|\n${'| `web-01.example.test` | 27% | **up** for six days |\n'.repeat(200)}`;
const LONG_CODE = `\`\`\`log\n${'14:09:41 web-01 api[48211]: no space left on device\n'.repeat(400)}\`\`\`\n`;

// The desktop's close function is put on this stack, which is emptied when the module ends, also
// when a step throws.
await using cleanUp = new AsyncDisposableStack();
const { page } = await startDesktop({ after: (close) => cleanUp.defer(async () => void (await close())) });
const chat = chatOf(page);

/** Runs in the page: the time from the start of a frame's work, the page's own included, to the end of its painting. */
const timeFrame = await page.evaluateHandle(() => {
  let frameStart = 0;
  // Asking anew before all else, it stays the first callback of every frame.
  requestAnimationFrame(function stamp() {
    // Callbacks run in the order in which they were asked for. This request is made before the
    // other callbacks of the frame get their turn, so frameStart is already fresh when timeFrame's
    // own callback runs.
    requestAnimationFrame(stamp);
    frameStart = performance.now();
  });
  return async (work: () => unknown) => {
    // The code after this await resumes as a microtask straight after the callback, still ahead of
    // the frame's style, layout and paint. The work therefore lands in the frame that has just
    // been stamped.
    await new Promise(requestAnimationFrame);
    // The start is copied because stamp overwrites frameStart in later frames, and the work may
    // last for several of them.
    const start = frameStart;
    await work();
    // A posted task cannot run inside the current rendering step, so its turn marks the end of the
    // painting. Without it, only the script part of the frame would be timed.
    await scheduler.postTask(() => {});
    return performance.now() - start;
  };
});

/** Behind what the transcript holds. */
async function streamAnswer(answer: string, chunks = CHUNKS) {
  await page.evaluate(() => {
    const session = appStore.chat.activeSession!;
    // The script streams twice under the same id, so the message of an earlier run has to go
    // before the empty one is put in.
    session.removeMessage('live');
    session.putMessage({
      id: 'live',
      role: 'assistant',
      type: 'text',
      content: '',
      timestamp: 0,
      streaming: true,
    });
  });
  await chat.frames();
  return page.evaluate(
    async ({ timeFrame, answer, size, perFrame }) => {
      const sessionId = appStore.chat.activeSessionId!;
      const costs: number[] = [];
      // The inner loop moves the position forward, not this header. In the last frame it may pass
      // the end; slice then gives an empty string, which is sent as an update like the others.
      for (let at = 0; at < answer.length; ) {
        // Asked for first, so that it begins before the frame's rendering of the chunks.
        const frame = timeFrame(() => {});
        for (let chunk = 0; chunk < perFrame; chunk++, at += size) {
          appStore.chat.handleUiUpdate({
            type: 'APPEND_CONTENT',
            sessionId,
            messageId: 'live',
            content: answer.slice(at, at + size),
          });
        }
        // Waiting here ties the chunks to frames: the next four are handed over after this frame
        // has been painted. What handleUiUpdate does at once runs before the frame begins and is
        // not in its cost; the rendering it leaves to the frame is.
        costs.push(await frame);
      }
      return costs;
    },
    { timeFrame, answer, size: Math.ceil(answer.length / chunks), perFrame: CHUNKS_PER_FRAME },
  );
}

/** The transfer is the parsing of the transcript as the host sends it. */
function openChat(count: number) {
  return page.evaluate(
    async ({ timeFrame, count, answer }) => {
      // The four kinds take turns by index, so 100 messages hold 25 of each. Index 6, for example,
      // gives 6 % 4 = 2, a token count.
      const messages = Array.from({ length: count }, (_, index) => ({
        id: crypto.randomUUID(),
        timestamp: index,
        ...[
          { role: 'user', type: 'text', content: `Question ${index}` },
          { role: 'assistant', type: 'command', content: 'df -h', metadata: { exitCode: 0, output: answer } },
          { role: 'system', type: 'tokens_count', content: '', metadata: { totalTokens: 9, maxTokens: 99 } },
          { role: 'assistant', type: 'text', content: answer },
        ][index % 4],
      }));
      const start = performance.now();
      // Writing the JSON is timed along with reading it. The round trip also yields fresh objects
      // that share nothing with the ones built above.
      const received = JSON.parse(JSON.stringify(messages));
      const transfer = performance.now() - start;
      const session = appStore.chat.activeSession!;
      // The old transcript is cleared in a frame of its own, so that taking it down does not count
      // as part of opening the new one.
      await timeFrame(() => session.replaceMessages([]));
      return { transfer, open: await timeFrame(() => session.replaceMessages(received)) };
    },
    { timeFrame, count, answer: SECTION },
  );
}

/** One that has come whole, as when its chat is opened. */
async function openAnswer(length: number) {
  const content = SECTION.repeat(Math.ceil(length / SECTION.length));
  // The transcript is emptied first, so the timed frame has no earlier messages to remove.
  await chat.show([]);
  return page.evaluate(
    ({ timeFrame, content }) => {
      const answer = { id: 'whole', role: 'assistant', type: 'text', content, timestamp: 0 } as const;
      return timeFrame(() => appStore.chat.activeSession!.replaceMessages([answer]));
    },
    { timeFrame, content },
  );
}

function scrollThrough() {
  return chat.transcript.evaluate(async (view, timeFrame) => {
    const costs: number[] = [];
    for (let step = 0; step < 300; step++) {
      const scroll = () => {
        // The browser sends its own scroll event with a later frame. Sending one by hand makes the
        // listeners run now, so their work falls into the frame being measured. In all, the steps
        // ask for 300 × 150 = 45,000 pixels upwards.
        view.scrollBy(0, -150);
        view.dispatchEvent(new Event('scroll'));
      };
      costs.push(await timeFrame(scroll));
    }
    return costs;
  }, timeFrame);
}

async function search() {
  const opening = await chat.editor.evaluate((editor, timeFrame) => {
    // The event has to bubble, or listeners on the editor's ancestors would not get it.
    const shortcut = new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true });
    return timeFrame(() => editor.dispatchEvent(shortcut));
  }, timeFrame);
  // The letters are inserted with execCommand, which writes to whatever has the focus, so the
  // field must have it before the typing starts.
  await chat.panel.getByPlaceholder('Find in current chat...').focus();
  const typing = await page.evaluate(async (timeFrame) => {
    const costs: number[] = [];
    // 512 is a multiple of four, so the transcript of 10,000 messages does hold a user message
    // "Question 512". Each letter gets a frame of its own and thus its own cost.
    for (const letter of 'question 512')
      costs.push(await timeFrame(() => document.execCommand('insertText', false, letter)));
    // The rows around the last result are still to be drawn.
    for (let frame = 0; frame < 6; frame++) costs.push(await timeFrame(() => {}));
    return costs;
  }, timeFrame);
  return [opening, ...typing];
}

async function openHistory(count: number) {
  return chat.button('Chat History').evaluate(
    (button: HTMLElement, { timeFrame, count, answer }) => {
      const blank = {
        lastCheckpointOffset: 0,
        createdAt: 0,
        updatedAt: 0,
        messagesCount: 2,
        lastMessagePreview: '',
        waitsForUser: false,
      };
      const entries = Array.from({ length: count }, (_, index) => ({
        ...blank,
        id: `${index}`,
        // Some chats began with a pasted log.
        title: `Chat ${index} ${index % 200 === 0 ? answer : ''}`,
      }));
      // The page's history call is replaced, so neither disk nor host is part of the time. With
      // 5000 entries, 25 titles carry the whole long answer.
      korvash.agent.getAllChatHistory = async () => entries;
      return timeFrame(async () => {
        button.click();
        // Each turn gives way to the page, which can then render; a plain loop would block it and
        // never see a row. The time thus runs until the first row exists, over as many frames as
        // that takes.
        while (!document.querySelector('.chat-history__row')) await scheduler.postTask(() => {});
      });
    },
    { timeFrame, count, answer: ANSWER },
  );
}

async function heapUsage() {
  const session = await page.context().newCDPSession(page);
  // Collecting first leaves out garbage that merely has not been freed yet.
  await session.send('HeapProfiler.collectGarbage');
  return session.send('Runtime.getHeapUsage');
}

const sum = (costs: number[]) => costs.reduce((total, cost) => total + cost, 0);
const ms = (time: number) => `${time.toFixed(1)} ms`;
/**
 * The costs are sorted in a copy, because growth needs them in the order of time. For an even
 * count the upper of the two middle values is taken: of 498 costs, the one at index 249.
 */
const spread = (costs: number[]) =>
  `median ${ms(costs.toSorted((a, b) => a - b)[costs.length >> 1])}, longest ${ms(Math.max(...costs))}`;

// The figures of this opening are dropped, so the first-time cost of drawing such messages does
// not fall on the runs that are compared.
await openChat(100);
await chat.show([]);
const stream = await streamAnswer(ANSWER);
const tenth = Math.floor(stream.length / 10);
/**
 * With 498 frames, the last 49 are set against the first 49. A value near 1 means that a chunk
 * costs the same however long the answer already is; 2 is the most that passes.
 */
const growth = sum(stream.slice(-tenth)) / sum(stream.slice(0, tenth));
const [ordinaryAnswer, longAnswer] = [await openAnswer(4 * 1024), await openAnswer(200 * 1024)];
const short = await openChat(100);
const long = await openChat(10_000);
/**
 * Both work on the 10,000 messages left by the opening before them, and the search leaves its find
 * open for the second stream.
 */
const [scrolling, searching] = [await scrollThrough(), await search()];
// Scrolling and searching have moved the view, so it goes back to the end, where the next answer
// is added.
await chat.button('⇥ Bottom').click();
const blocks = await streamAnswer(`${LONG_TABLE}\n${LONG_CODE}`, CHUNKS / 2);
const longest = Math.max(...stream, ...scrolling, ...searching, ...blocks);
/**
 * The long opening may take twice the short one plus its own transfer: with 40 ms for the short
 * and a transfer of 30 ms, up to 110 ms. Opening times are judged here and not by the frame
 * budget.
 */
const holds = longest <= FRAME_BUDGET_MS && growth <= 2 && long.open <= 2 * short.open + long.transfer;

console.log(
  `A 64 KB answer in ${CHUNKS} chunks: ${spread(stream)}; its last tenth costs ${growth.toFixed(2)} times its first.`,
);
console.log(`A finished answer of 4 KB opens in ${ms(ordinaryAnswer)}, one of 200 KB in ${ms(longAnswer)}.`);
console.log(
  `100 messages open in ${ms(short.open)}, 10,000 in ${ms(long.open)} after a transfer of ${ms(long.transfer)}.`,
);
console.log(`Scrolling them: ${spread(scrolling)}. Searching them: ${spread(searching)}.`);
console.log(`A table of 200 rows and 400 lines of code behind them, with the find open: ${spread(blocks)}.`);
/**
 * The heap is read before the history is opened, so those 5000 entries are not in the figure.
 */
const { usedSize } = await heapUsage();
console.log(`The page's heap holds ${(usedSize / 2 ** 20).toFixed(0)} MB with all of it.`);
console.log(`A history of 5,000 chats opens in ${ms(await openHistory(5000))}.`);
console.log(`Longest frame ${ms(longest)}: the budget ${holds ? 'holds' : 'is missed'}.`);
