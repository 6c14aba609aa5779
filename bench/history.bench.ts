// What a long history costs while people work: saving a turn, writing a streamed answer, searching every conversation.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import { ChatHistoryService } from '@tovrel/backend/services/history/ChatHistoryService.ts';
import { HistorySqliteStore } from '@tovrel/backend/services/history/HistorySqliteStore.ts';
import { searchChatHistoryBounded } from '@tovrel/backend/services/history/historySearch.ts';
import { UIHistoryService } from '@tovrel/backend/services/history/UIHistoryService.ts';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { median } from '@tovrel/shared/util/statistics.ts';

const SHORT_SESSION = 100;
const LONG_SESSION = 10_000;
const SAVES = 60;
const MAX_SAVE_RATIO = 3;

const SESSIONS = 5000;
const MESSAGES_PER_SESSION = 20;

const VIEW_MESSAGES = 5000;
const OUTPUT_BYTES = 4000;
const STREAM_MS = 3000;

const MAX_PAUSE_MS = 50;

/** A turn as agents have them: a question, a tool call, its output, the answer. */
function createTurn(turn: number): [string, ChatMessage][] {
  const output = `disk /dev/sda${turn} is ${turn % 100} % full\n`.repeat(40);
  const call = { id: `call-${turn}`, name: 'exec_command', args: { command: 'df -h' } };
  const messages: ChatMessage[] = [
    { type: 'human', data: { content: `How full are the disks of host ${turn}?` } },
    { type: 'ai', data: { content: '', tool_calls: [call] } },
    { type: 'tool', data: { content: output, tool_call_id: call.id } },
    { type: 'ai', data: { content: `Host ${turn} has room enough. `.repeat(10) } },
  ];
  return messages.map((message, index) => [`${turn}-${index}`, message]);
}

function createMessages(count: number): Map<string, ChatMessage> {
  return new Map(Array.from({ length: count / 4 }, (_, turn) => createTurn(turn)).flat());
}

async function measurePause(work: () => Promise<void>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await setTimeout(20);
  delay.reset();
  await work();
  await setTimeout(5);
  delay.disable();
  return delay.max / 1e6;
}

/** Each save follows a load, as in a run; the lengths take turns, so that both meet the same machine. */
function measureSaves(store: HistorySqliteStore): Map<number, number> {
  const chats = new ChatHistoryService({ store });
  const durations = new Map<number, number[]>([SHORT_SESSION, LONG_SESSION].map((length) => [length, []]));
  for (const length of durations.keys()) {
    const messages = createMessages(length);
    chats.saveSession({ id: `length ${length}`, title: '', messages, lastCheckpointOffset: 0 });
  }
  for (let round = 0; round < SAVES; round++) {
    for (const [length, times] of durations) {
      const session = chats.loadSession(`length ${length}`)!;
      for (const [id, message] of createTurn(length + round)) session.messages.set(id, message);
      const start = performance.now();
      chats.saveSession(session);
      times.push(performance.now() - start);
    }
  }
  return new Map([...durations].map(([length, times]) => [length, median(times)]));
}

async function measureStream(store: HistorySqliteStore): Promise<{ pause: number; longestFlush: number }> {
  const views = new UIHistoryService({ store });
  const output = 'x'.repeat(OUTPUT_BYTES);
  for (let index = 0; index < VIEW_MESSAGES; index++) {
    views.recordEvent('s', { type: 'tool_call', messageId: `${index}`, toolName: 'exec', input: '', output });
  }
  views.flush();
  let longestFlush = 0;
  const pause = await measurePause(async () => {
    const end = performance.now() + STREAM_MS;
    for (let chunk = 1; performance.now() < end; chunk++) {
      views.recordEvent('s', { type: 'say', messageId: 'answer', content: 'and another few words ' });
      if (chunk % 100 === 0) {
        const start = performance.now();
        views.flush('s');
        longestFlush = Math.max(longestFlush, performance.now() - start);
      }
      await setTimeout(1);
    }
  });
  views.dispose();
  return { pause, longestFlush };
}

async function measureSearch(store: HistorySqliteStore): Promise<{ pause: number; duration: number }> {
  const messages = [...createMessages(MESSAGES_PER_SESSION)].map(([id, data]) => ({
    id,
    type: data.type,
    data,
  }));
  for (let index = 0; index < SESSIONS; index++) {
    const times = { createdAt: index, updatedAt: index };
    store.saveChatSession({
      id: `${index}`,
      title: `Talk ${index}`,
      messages,
      lastCheckpointOffset: 0,
      ...times,
    });
  }
  let duration = 0;
  const pause = await measurePause(async () => {
    const start = performance.now();
    const result = await searchChatHistoryBounded(
      () => store.listChatSessionSummaries(),
      (id) => store.openChatSession(id),
      'room enough',
    );
    duration = performance.now() - start;
    if (result.totalSessions < SESSIONS) throw new Error(`Only ${result.totalSessions} sessions were found.`);
  });
  return { pause, duration };
}

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const store = new HistorySqliteStore({ filePath: join(directory, 'history.sqlite') });
try {
  const saves = measureSaves(store);
  for (const [length, time] of saves) {
    console.log(`save after a turn in ${length} messages: ${time.toFixed(2)} ms`);
  }
  const stream = await measureStream(store);
  console.log(
    `stream into ${VIEW_MESSAGES} messages of ${OUTPUT_BYTES} bytes: longest pause ${stream.pause.toFixed(1)} ms, longest flush ${stream.longestFlush.toFixed(1)} ms`,
  );
  const search = await measureSearch(store);
  console.log(
    `search ${SESSIONS} sessions: ${search.duration.toFixed(0)} ms in all, longest pause ${search.pause.toFixed(1)} ms`,
  );
  const ratio = saves.get(LONG_SESSION)! / saves.get(SHORT_SESSION)!;
  const pause = Math.max(stream.pause, search.pause);
  console.log(
    `a save costs ${ratio.toFixed(1)} times as much in the long session (at most ${MAX_SAVE_RATIO}); longest pause ${pause.toFixed(1)} ms (at most ${MAX_PAUSE_MS})`,
  );
  if (ratio > MAX_SAVE_RATIO || pause > MAX_PAUSE_MS) process.exitCode = 1;
} finally {
  store.close();
  rmSync(directory, { recursive: true });
}
