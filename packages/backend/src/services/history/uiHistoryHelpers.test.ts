/*
 * Checks what becomes of stored chat sessions when they are read, listed and exported: titles,
 * unfinished commands, compaction markers, previews, Markdown transcripts and the memory that
 * summaries hold. Two small builders make messages and sessions with predictable ids and fixed
 * times, so results can be compared literally. The tests share one user question but no changing
 * state; the last one measures the heap and needs the garbage collector within reach.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { UiMessage, UiMessageMetadata, UiSession } from '@tovrel/shared/chat/chatView.ts';
import { toReadableMarkdown, toReadableMarkdownFragment } from './readableMarkdown.ts';
import { buildUiSessionSummary, getLastVisiblePreview, sanitizeUiSession } from './uiHistoryHelpers.ts';

function createMessage(
  type: UiMessage['type'],
  content: string,
  metadata?: UiMessageMetadata,
  role: UiMessage['role'] = 'assistant',
): UiMessage {
  // Type and content form the id, as in 'text-a', while the content alone is the backend id, so a
  // compaction marker can name its anchor simply as 'a'.
  return { id: `${type}-${content}`, type, role, content, metadata, timestamp: 0, backendMessageId: content };
}

function createSession(title: string, ...messages: UiMessage[]): UiSession {
  return { id: 's', title, messages, updatedAt: 0 };
}

/**
 * The stray blanks, line break and tab must collapse to 'Check the disks' when the question
 * becomes a title.
 */
const question = createMessage('text', ' Check \n\tthe disks ', undefined, 'user');

test('a session without a title of its own gets that of its first question', () => {
  // 'Check the...' gives way because the question begins with 'Check the'. 'Check all...' does not
  // match the question and stays, as does '...', which has nothing before its dots.
  const cases = [
    ['Check the...', 'Check the disks'],
    ['Check all...', 'Check all...'],
    ['...', '...'],
    ['New Chat', 'Check the disks'],
    [' ', 'Check the disks'],
    ['Mine', 'Mine'],
  ] as const;
  for (const [title, expected] of cases) {
    assert.equal(sanitizeUiSession(createSession(title, question)).title, expected, title);
  }
  // Without a question to take a title from, the placeholder stays.
  assert.equal(sanitizeUiSession(createSession('New Chat')).title, 'New Chat');
});

test('a session read from a file has no open question and no running command', () => {
  const running = { ...createMessage('command', 'a', { output: 'x' }), streaming: true };
  const ended = { ...createMessage('command', 'b', { exitCode: 2 }), streaming: true };
  // This command and the next differ in their timestamp alone: the one from time 0 is closed on
  // reading, the one from now is left as it is.
  const leftRunning = createMessage('command', 'd', { exitCode: -2, unseen: 'went-on', output: 'x' });
  const stillRunning = { ...leftRunning, timestamp: Date.now() };
  const answer = { ...createMessage('text', 'c'), streaming: true };
  const session = createSession(
    'T',
    running,
    createMessage('ask', 'q'),
    ended,
    leftRunning,
    stillRunning,
    answer,
  );
  // A snapshot for the last assertion, which shows that sanitizing leaves the session it is given
  // unchanged.
  const before = structuredClone(session);
  const note = '\n[Session closed before command finished]';
  const closed = { exitCode: -1, unseen: 'session-ended' };
  // The running command keeps its 'x' and gets the note after it, while the one left running ends
  // with the note alone. The ended command keeps exit code 2, the question is gone, and the text
  // answer goes on streaming.
  assert.deepEqual(sanitizeUiSession(session).messages, [
    { ...running, streaming: false, metadata: { ...closed, output: `x${note}` } },
    { ...ended, streaming: false },
    { ...leftRunning, streaming: false, metadata: { ...closed, output: note } },
    stillRunning,
    answer,
  ]);
  assert.deepEqual(session, before);
});

test('every compaction marker stands once, at its anchor, or not at all', () => {
  // The summary defaults to the marker's id, so two markers count as different unless a case gives
  // them the same summary.
  const marker = (id: string, target: string, previous: string, summary = id) => ({
    ...createMessage('compaction_boundary', '', {
      compactionBoundaryTargetBackendMessageId: target,
      compactionBoundaryPreviousBackendMessageId: previous,
      compactionBoundarySummaryBackendMessageId: summary,
    }),
    id,
  });
  const [a, b] = [createMessage('text', 'a'), createMessage('text', 'b')];
  // A target that is gone drops the marker even though its previous message 'a' exists. Of two
  // markers with one summary the first stays; two different ones after 'a' keep their order.
  const cases: [markers: UiMessage[], order: string][] = [
    [[marker('m', 'b', '')], 'text-a m text-b'],
    [[marker('m', ' ', 'a')], 'text-a m text-b'],
    [[marker('m', 'gone', 'a'), marker('n', '', '')], 'text-a text-b'],
    [[marker('m', 'b', '', 'same'), marker('n', 'a', '', 'same')], 'text-a m text-b'],
    [[marker('m', '', 'a'), marker('n', '', 'a')], 'text-a m n text-b'],
  ];
  for (const [markers, order] of cases) {
    // The markers are put in front of both messages, so the expected order shows that they were
    // moved to their anchors.
    const { messages } = sanitizeUiSession(createSession('T', ...markers, a, b));
    assert.equal(messages.map((message) => message.id).join(' '), order);
  }
});

test('the preview is the newest message that shows something', () => {
  // The second image has no file name, so the preview falls back to its attachment id.
  const images = [{ attachmentId: 'x', fileName: 'a.png' }, { attachmentId: 'y' }];
  const tokens = createMessage('tokens_count', 'hidden');
  // 201 characters are cut to 200 plus an ellipsis. Token counts are passed over, and a chat with
  // nothing else has an empty preview.
  const cases: [messages: UiMessage[], preview: string][] = [
    [[question, createMessage('text', 'x'.repeat(201)), tokens], `${'x'.repeat(200)}…`],
    [[question, createMessage('sub_tool', '', { output: 'done' })], 'done'],
    [[createMessage('text', '', { inputImages: images }, 'user')], 'a.png, y'],
    [[tokens], ''],
  ];
  for (const [messages, preview] of cases) assert.equal(getLastVisiblePreview(messages), preview);
});

test('a transcript holds what user and assistant said and did', () => {
  const messages = [
    createMessage('text', '', { inputImages: [{ attachmentId: 'x', fileName: 'a.png' }] }, 'user'),
    createMessage('command', 'ls', { output: 'a\r\nb\n' }),
    createMessage('error', 'hidden', undefined, 'system'),
    createMessage('reasoning', '', { output: 'hidden' }),
    createMessage('tool_call', '', { toolName: 'search' }),
    createMessage('file_edit', 'written', { filePath: '/etc/hosts', diff: '-a\n+b' }),
    createMessage('compaction', '', { output: '```\nls\n```' }),
  ];
  // The system error and the reasoning output leave no piece behind. The compaction's text holds a
  // fence of three backticks, so the one around it has four.
  const fragment = [
    ['Attached images:\n- a.png'],
    ['Command:', '```bash', 'ls', '```', 'Output:', '```text', 'a\nb', '```'],
    ['Tool: search'],
    [
      'File Edit (edited): /etc/hosts',
      'Result:',
      '```text',
      'written',
      '```',
      'Diff:',
      '```diff',
      '-a\n+b',
      '```',
    ],
    ['Compaction: Compaction', '````text', '```\nls\n```', '````'],
  ].map((pieces) => pieces.join('\n\n'));
  assert.equal(toReadableMarkdownFragment(messages), fragment.join('\n\n'));

  const exported = /^# Disks\n\nExported at: \d{4}-\d\d-\d\dT[\d:.]+Z\n\n/;
  // The third message is the system error, which gets neither a heading nor a number.
  const transcript = toReadableMarkdown(messages.slice(0, 3), 'Disks');
  assert.match(transcript, exported);
  assert.equal(
    transcript.replace(exported, ''),
    `## 1. User\n\n${fragment[0]}\n\n## 2. Assistant\n\n${fragment[1]}\n`,
  );
  assert.match(
    toReadableMarkdown([], ''),
    /^# Conversation\n[\s\S]*\n\nNo user\/assistant content found in frontend UI history\.\n$/,
  );
});

test('the list of chats holds none of their answers', () => {
  setFlagsFromString('--expose-gc');
  // The flag is set while the process runs, so `gc` is fetched from a context created afterwards.
  const collect = runInNewContext('gc') as () => void;
  // The 200 answers come to about 34 million characters. In V8 a short piece cut from a long
  // string can keep the whole string alive, so summaries holding such pieces would go far beyond
  // the limit of 5 million bytes.
  const summarize = (number: number) =>
    buildUiSessionSummary({
      id: String(number),
      title: 'Chat',
      updatedAt: 0,
      messages: [
        { id: 'a', role: 'assistant', type: 'text', content: `${number} `.repeat(50_000), timestamp: 0 },
      ],
    });
  // Collecting before both readings leaves the difference to what the summaries still hold, not to
  // garbage from building them.
  collect();
  const before = process.memoryUsage().heapUsed;
  const list = Array.from({ length: 200 }, (_, number) => summarize(number));
  collect();
  const held = process.memoryUsage().heapUsed - before;
  // Using the list here also keeps it reachable while the heap is measured.
  assert.ok(held < 5_000_000, `${list.length} chats hold ${held} bytes`);
});
