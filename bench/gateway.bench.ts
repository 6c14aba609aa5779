// What network clients cost: a tab that prints at full speed before 0, 1 and 10 clients of which one never reads, and
// 20 conversations that stream to 5 clients at once.
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTerminalBridge } from '@tovrel/backend/services/Gateway/bridges/createTerminalBridge.ts';
import { createRequestExecutor } from '@tovrel/backend/services/Gateway/methods/createRequestExecutor.ts';
import { WebSocketGatewayAdapter } from '@tovrel/backend/services/Gateway/websocket/WebSocketGatewayAdapter.ts';
import { AgentHost } from '@tovrel/testing/agentHost.ts';
import { WebSocket } from 'ws';

/** The cases take turns, so that whatever else the machine does meets them all; together 200 MB each. */
const FLOOD_ROUNDS = 5;
const FLOOD_BYTES_A_ROUND = 40e6;
const FLOOD_CLIENTS = [0, 1, 10];
const SESSIONS = 20;
const STREAMING_CLIENTS = 5;
const CHUNKS_PER_SECOND = 200;
const STREAMED_SECONDS = 10;
const SIZE = { cols: 120, rows: 32 };

/** One clock for all processes of this machine, in milliseconds. */
const now = () => Number(process.hrtime.bigint() / 1000n) / 1000;

/**
 * The file starts itself again in other roles: the first argument picks the role, and without one
 * it runs the measurement. Constants that a role uses must stand above the next line, which starts
 * the work while the module is still loading; the functions below are hoisted.
 */
const roles: Record<string, () => Promise<void>> = { clients: runClients, model: runModel };
await (roles[process.argv[2] ?? ''] ?? measure)();

// Clients and the model endpoint have processes of their own, so that the server's figures are the server's.

function startRole(role: string, ...args: (string | number)[]): ChildProcess {
  return fork(import.meta.filename, [role, ...args.map(String)]);
}

/** Connects, reads everything, and reports how long each streamed chunk was under way. */
async function runClients(): Promise<void> {
  // The role itself is at index 2, so its own arguments begin at index 3.
  const [url, count, stalledCount] = process.argv.slice(3) as [string, string, string];
  const delays: number[] = [];
  let bytes = 0;
  for (let index = 0; index < Number(count); index++) {
    const socket = new WebSocket(url);
    socket.on('error', () => {});
    await once(socket, 'open');
    // The first clients are the stalled ones. A paused socket stays open but takes nothing more
    // from the network, so what is sent to it piles up on the sending side.
    if (index < Number(stalledCount)) {
      socket.pause();
      continue;
    }
    socket.on('message', (data: Buffer) => {
      bytes += data.length;
      // Only the start of a message is decoded, which keeps the client cheap under the flood. A
      // message yields at most one delay, from the first stamp in it.
      const sentAt = /@(\d+\.\d+)@/.exec(data.subarray(0, 400).toString())?.[1];
      if (sentAt && data.includes('"type":"say"')) delays.push(now() - Number(sentAt));
    });
  }
  // Sent only when all sockets are open, so the parent can wait for it before it starts the load.
  process.send?.('ready');
  // Any message from the parent is taken as a request for the figures, whatever it says.
  process.on('message', () => process.send?.({ delays, bytes }));
}

/** Answers every request with chunks that carry the time at which they leave. */
async function runModel(): Promise<void> {
  const server = createServer((request, response) => {
    request.resume();
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const send = (delta: object, finish: string | null) => {
      const choices = [{ index: 0, delta, finish_reason: finish }];
      const frame = { id: 'c', object: 'chat.completion.chunk', created: 0, model: 'main', choices };
      response.write(`data: ${JSON.stringify(frame)}\n\n`);
    };
    const startedAt = now();
    let sent = 0;
    const timer = setInterval(() => {
      const seconds = Math.min(STREAMED_SECONDS, (now() - startedAt) / 1000);
      // The number due follows from the time passed, not from the count of ticks, so a late timer
      // catches up. At 52 ms, 10 chunks are due; if 8 have left, this tick sends 2. The cap on the
      // seconds ends each answer at exactly 2000 chunks.
      const due = Math.floor(seconds * CHUNKS_PER_SECOND);
      while (sent < due) {
        send({ role: 'assistant', content: `@${now().toFixed(3)}@ word ` }, null);
        sent++;
      }
      if (sent < STREAMED_SECONDS * CHUNKS_PER_SECOND) return;
      clearInterval(timer);
      send({}, 'stop');
      response.end('data: [DONE]\n\n');
    }, 1000 / CHUNKS_PER_SECOND);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Port 0 lets the system choose, so the parent learns the port from this message.
  process.send?.((server.address() as AddressInfo).port);
}

/**
 * Builds the server in this process, with the model endpoint in a child, and runs the flood before
 * the streaming. The `finally` block stops the child and removes the directory even when a case
 * throws; the exit after it is reached only on success.
 */
async function measure(): Promise<void> {
  const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
  // The tabs read no start files of whoever measures.
  process.env.HOME = directory;
  const model = startRole('model');
  try {
    const [modelPort] = await once(model, 'message');
    const host = new AgentHost({
      directory,
      baseUrl: `http://127.0.0.1:${modelPort}/v1`,
      apiKey: 'key',
      settings: { experimental: { taskFinishGuardEnabled: false } },
    });
    const terminalBridge = createTerminalBridge(host.terminalService, {
      generateCommandDraft: () => Promise.reject(new Error('Not measured.')),
    });
    const adapter = new WebSocketGatewayAdapter(host.gateway, {
      host: '127.0.0.1',
      port: 0,
      executeRequest: createRequestExecutor(host.gateway, { terminalBridge }),
      logger: { info: () => {}, warn: console.warn, error: console.error },
    });
    const url = `ws://127.0.0.1:${(await adapter.start())?.port}/`;
    const log = join(directory, 'service.log');
    writeFileSync(log, logText());
    await measureFlood(host, url, log);
    await measureStreaming(host, url);
    await adapter.stop();
    await host.close();
  } finally {
    model.kill();
    rmSync(directory, { recursive: true, force: true });
  }
  process.exit(0);
}

/**
 * Builds a log with colour codes, as a terminal often has to show. It comes to about 1.3 MB, so
 * `cat` must print it some 30 times for one round of 40 MB.
 */
function logText(): string {
  const lines = Array.from({ length: 20_000 }, (_, index) => {
    const level = index % 7 === 0 ? '\x1b[33mWARN\x1b[0m' : '\x1b[32mINFO\x1b[0m';
    return `2031-04-05T06:07:08.${String(index % 1000).padStart(3, '0')}Z ${level} request ${index} took ${index % 251} ms`;
  });
  return `${lines.join('\n')}\n`;
}

/**
 * What one round with one number of clients gave. The summary later takes the median of each field
 * on its own, so its figures need not come from the same round.
 */
interface FloodFigures {
  /** Megabytes a second. */
  speed: number;
  /**
   * The longest event-loop delay of the round, in milliseconds.
   */
  pause: number;
  /**
   * The median time from a key typed into the quiet tab to its output event, in milliseconds.
   */
  echo: number;
  /**
   * The highest resident memory seen in this process, in megabytes.
   */
  memory: number;
}

/**
 * Floods one tab with output while keys typed into a second, quiet tab show how responsive the
 * server stays. In the quiet tab `cat` waits for input, and each `x` comes back as an echo, which
 * the observer transport catches. The observer is registered for every client count, 0 included,
 * so its cost is part of the baseline too.
 */
async function measureFlood(
  { terminalService, gateway }: AgentHost,
  url: string,
  log: string,
): Promise<void> {
  let onEcho = () => {};
  gateway.registerTransport({
    id: 'observer',
    type: 'bench',
    send: (channel, data) => {
      if (channel === 'terminal:data' && (data as { terminalId: string }).terminalId === 'quiet') onEcho();
    },
    emitEvent: () => {},
    sendUIUpdate: () => {},
  });
  for (const id of ['flood', 'quiet']) {
    await terminalService.createTerminal({ type: 'local', id, title: id, shell: '/bin/bash', ...SIZE });
  }
  await terminalService.runCommandNoWait('quiet', 'cat');

  const figures = new Map(FLOOD_CLIENTS.map((count): [number, FloodFigures[]] => [count, []]));
  // In a loop of its own, bash misses an interrupt that comes just as `cat` ends.
  const print = `sh -c 'while :; do cat ${log}; done'`;
  for (let round = 0; round < FLOOD_ROUNDS; round++) {
    for (const [clientCount, rounds] of figures) {
      // With several clients one of them stalls; a single client reads, so that case shows the
      // cost of an ordinary reader.
      const clients = startRole('clients', url, clientCount, clientCount > 1 ? 1 : 0);
      await once(clients, 'message');
      const delay = monitorEventLoopDelay({ resolution: 5 });
      delay.enable();
      const echoes: number[] = [];
      let memory = 0;
      const before = terminalService.getCurrentOffset('flood');
      const startedAt = performance.now();
      const flood = await terminalService.runCommandNoWait('flood', print);
      // Each pass types one key, waits for its echo, samples the memory and rests for 50 ms, until
      // the flood tab's offset has advanced by 40 million.
      while (terminalService.getCurrentOffset('flood') - before < FLOOD_BYTES_A_ROUND) {
        const typedAt = performance.now();
        // The handler must be in place before the key is written, or a quick echo would be missed
        // and the loop would wait forever.
        const echoed = new Promise<void>((resolve) => {
          onEcho = resolve;
        });
        terminalService.write('quiet', 'x');
        await echoed;
        echoes.push(performance.now() - typedAt);
        memory = Math.max(memory, process.memoryUsage().rss);
        await sleep(50);
      }
      // Read again because the loop looks only between echoes and so overshoots the target. Bytes
      // / 1000 / milliseconds gives megabytes a second: 40e6 bytes in 800 ms are 50 MB/s.
      const bytes = terminalService.getCurrentOffset('flood') - before;
      const speed = bytes / 1000 / (performance.now() - startedAt);
      delay.disable();
      terminalService.interrupt('flood');
      // The tab must be back at its prompt before the next case sends its command there.
      await terminalService.waitForTask('flood', flood);
      clients.kill();
      rounds.push({ speed, pause: delay.max / 1e6, echo: percentile(echoes, 0.5), memory: memory / 1e6 });
    }
  }
  const middle = (count: number, name: keyof FloodFigures) =>
    percentile(figures.get(count)?.map((round) => round[name]) ?? [], 0.5);
  for (const count of FLOOD_CLIENTS) {
    // The ratio needs the case with 0 clients; without it in FLOOD_CLIENTS the result would be
    // NaN.
    const speed = middle(count, 'speed');
    console.log(
      `${String(count).padStart(2)} clients: ${speed.toFixed(1)} MB/s (${(speed / middle(0, 'speed')).toFixed(2)} of the speed without), ` +
        `longest pause ${middle(count, 'pause').toFixed(0)} ms, key echo ${middle(count, 'echo').toFixed(1)} ms, ` +
        `memory ${middle(count, 'memory').toFixed(0)} MB`,
    );
  }
}

/**
 * Starts all conversations at once and lets the client process measure how long each chunk took
 * from the model endpoint through the server to a client. The stamps are comparable because both
 * processes read the same machine-wide clock.
 */
async function measureStreaming({ gateway }: AgentHost, url: string): Promise<void> {
  const clients = startRole('clients', url, STREAMING_CLIENTS, 0);
  await once(clients, 'message');
  const cpuBefore = process.cpuUsage();
  const startedAt = performance.now();
  await Promise.all(
    Array.from({ length: SESSIONS }, (_, index) => gateway.dispatchTask(`session-${index}`, 'Stream')),
  );
  const { user, system } = process.cpuUsage(cpuBefore);
  // Processor time comes in microseconds and is divided down to milliseconds, so 1 stands for one
  // fully used core; several threads together can exceed 100 %.
  const load = (user + system) / 1000 / (performance.now() - startedAt);
  // The tasks may be done here while their last messages are still on the way to the clients.
  await sleep(500);
  clients.send('report');
  const [{ delays }] = (await once(clients, 'message')) as [{ delays: number[] }];
  clients.kill();
  // 20 conversations × 5 clients × 200 chunks × 10 seconds make 200,000. Chunks that travel
  // together in one message count as one in the delays.
  const expected = SESSIONS * STREAMING_CLIENTS * CHUNKS_PER_SECOND * STREAMED_SECONDS;
  console.log(
    `${SESSIONS} conversations, ${STREAMING_CLIENTS} clients: ${delays.length} of ${expected} chunks, ` +
      `delay median ${percentile(delays, 0.5).toFixed(1)} ms, 99th percentile ${percentile(delays, 0.99).toFixed(1)} ms, ` +
      `processor ${(load * 100).toFixed(0)} %`,
  );
}

/**
 * Sorts a copy and picks by rounding the position down: 5 values at 0.5 give index 2, 100 values
 * at 0.99 give the highest. An empty list, or a part of 1, gives NaN.
 */
function percentile(values: number[], part: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length * part)] ?? Number.NaN;
}
