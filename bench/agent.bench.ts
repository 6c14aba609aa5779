// What does the agent itself add to the time that a conversation's length costs anyway, and does it keep its memory?
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { buildDynamicRequestHistory } from '@tovrel/backend/services/AgentHelper/utils/messages/requestHistory.ts';
import { buildModelBindingFromProfileId } from '@tovrel/backend/services/agent/sessions/SessionModelBindings.ts';
import { type ChatMessage, MESSAGE_ID_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { median } from '@tovrel/shared/util/statistics.ts';
import { AgentHost } from '@tovrel/testing/agentHost.ts';

const LENGTHS = [100, 1000, 10_000];
const ROUNDS = 7;
const STEPS = 20;

const MEMORY_LENGTH = 3000;
const MEMORY_STEPS = 200;

/** What a tool step may cost beyond the request that it sends, however long the conversation. */
const MAX_STEP_OVERHEAD_MS = 20;
/** What one long run, or many that are over, may leave in memory. */
const MAX_GROWTH_MB = 20;

const COMMAND_RUNS = 100;

/** Lets the model call a tool so often before it answers; with `holds` it never answers. */
interface Script {
  toolCalls: number;
  /** "tick" unless given. */
  tool?: { name: string; args: Record<string, unknown> };
  holds?: boolean;
}

/** Absolute times in milliseconds. */
interface Timing {
  requests: number[];
  answers: number[];
}

const now = () => performance.timeOrigin + performance.now();

/** Runs on a thread of its own and never looks into a request, whose size would count as the agent's time. */
function serveModel(): void {
  let script: Script = { toolCalls: 0 };
  let timing: Timing = { requests: [], answers: [] };
  const server = createServer(async (request, response) => {
    for await (const _ of request);
    timing.requests.push(now());
    if (script.holds) parentPort!.postMessage('held');
    else answer(response, script.toolCalls-- > 0);
  });
  const answer = (response: ServerResponse, callsTool: boolean) => {
    const { name, args } = script.tool ?? { name: 'tick', args: {} };
    const call = {
      index: 0,
      id: `call-${now()}`,
      type: 'function',
      function: { name, arguments: JSON.stringify(args) },
    };
    const delta = callsTool
      ? { role: 'assistant', tool_calls: [call] }
      : { role: 'assistant', content: 'Done.' };
    const choice = { index: 0, delta, finish_reason: callsTool ? 'tool_calls' : 'stop' };
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.write(`data: ${JSON.stringify({ id: '1', model: 'main', choices: [choice] })}\n\n`);
    timing.answers.push(now());
    response.end('data: [DONE]\n\n');
  };
  parentPort!.on('message', (next: Script) => {
    parentPort!.postMessage(timing);
    timing = { requests: [], answers: [] };
    script = next;
  });
  server.listen(0, '127.0.0.1', () => parentPort!.postMessage((server.address() as AddressInfo).port));
}

class ModelThread {
  readonly #worker = new Worker(new URL(import.meta.url));

  next<T>(): Promise<T> {
    return new Promise((resolve) => this.#worker.once('message', resolve));
  }

  /** Sets what comes, and answers the times of what was. */
  async script(script: Script): Promise<Timing> {
    const timing = this.next<Timing>();
    this.#worker.postMessage(script);
    return timing;
  }

  stop(): Promise<number> {
    return this.#worker.terminate();
  }
}

/** A turn as agents have them: a question, a tool call, its output, the answer. */
function createTurn(turn: number): ChatMessage[] {
  const output = `disk /dev/sda${turn} is ${turn % 100} % full\n`.repeat(40);
  const call = { id: `call-${turn}`, name: 'exec_command', args: { command: 'df -h' } };
  const messages: ChatMessage[] = [
    { type: 'human', data: { content: `How full are the disks of host ${turn}?` } },
    { type: 'ai', data: { content: '', tool_calls: [call] } },
    { type: 'tool', data: { content: output, tool_call_id: call.id, name: call.name } },
    { type: 'ai', data: { content: `Host ${turn} has room enough. `.repeat(10) } },
  ];
  return messages.map(({ type, data }, index) => {
    return { type, data: { ...data, additional_kwargs: { [MESSAGE_ID_KEY]: `${turn}-${index}` } } };
  });
}

function store(host: AgentHost, sessionId: string, length: number): ChatMessage[] {
  const prompt: ChatMessage = {
    type: 'system',
    data: { content: 'The rules of an earlier day', additional_kwargs: { [MESSAGE_ID_KEY]: 'prompt' } },
  };
  const messages = [prompt, ...Array.from({ length: length / 4 }, (_, turn) => createTurn(turn)).flat()];
  const byId = messages.map((message) => [String(message.data.additional_kwargs![MESSAGE_ID_KEY]), message]);
  host.chatHistory.saveSession({
    id: sessionId,
    title: '',
    messages: new Map(byId as [string, ChatMessage][]),
    lastCheckpointOffset: 0,
  });
  return messages;
}

/** From each answer to the arrival of the request that follows it. */
function stepsOf({ requests, answers }: Timing): number[] {
  return answers.slice(0, requests.length - 1).map((answeredAt, index) => requests[index + 1]! - answeredAt);
}

async function measureRuns(host: AgentHost, model: ModelThread, length: number) {
  const firstRequests: number[] = [];
  const steps: number[] = [];
  const stops: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const sessionId = `${length}-${round}`;
    store(host, sessionId, length);
    await model.script({ toolCalls: STEPS });
    const startedAt = now();
    await host.gateway.dispatchTask(sessionId, 'And now?');
    const timing = await model.script({ toolCalls: 0, holds: true });
    firstRequests.push(timing.requests[0]! - startedAt);
    steps.push(...stepsOf(timing));

    const held = model.next();
    const run = host.gateway.dispatchTask(sessionId, 'And then?');
    await held;
    const stoppedAt = now();
    await host.gateway.stopTask(sessionId);
    await run;
    stops.push(now() - stoppedAt);
  }
  return { firstRequest: median(firstRequests), step: median(steps), stop: median(stops) };
}

/** The same requests without an agent: the client, the conversation, the tools. */
async function measureBareRequests(host: AgentHost, model: ModelThread, length: number): Promise<number> {
  const messages = store(host, 'bare', length);
  const binding = buildModelBindingFromProfileId('profile', host.settingsService.getSettings());
  const client = binding.model.bindTools(binding.toolsForModel);
  await model.script({ toolCalls: 0 });
  for (let step = 0; step < ROUNDS * 3; step++) {
    for await (const _ of client.stream(buildDynamicRequestHistory(messages)));
  }
  return median(stepsOf(await model.script({ toolCalls: 0 })));
}

function heapMb(): number {
  globalThis.gc!();
  return process.memoryUsage().heapUsed / 2 ** 20;
}

async function measureMemory(host: AgentHost, model: ModelThread): Promise<number> {
  const sizes: number[] = [];
  host.agent.setPluginTools([
    {
      name: 'tick',
      handler: () => {
        sizes.push(sizes.length % (MEMORY_STEPS - 1) === 0 ? heapMb() : 0);
        return 'tock';
      },
    },
  ]);
  store(host, 'memory', MEMORY_LENGTH);
  await model.script({ toolCalls: MEMORY_STEPS });
  await host.gateway.dispatchTask('memory', 'Work');
  return sizes.at(-1)! - sizes[0]!;
}

/** What runs leave behind that are over, each of which has run a command in the same tab. */
async function measureFinishedRuns(host: AgentHost, model: ModelThread, directory: string): Promise<number> {
  const tabIdOrName = await host.openTab(directory);
  store(host, 'commands', MEMORY_LENGTH);
  const sizes: number[] = [];
  for (let run = 0; run < COMMAND_RUNS; run++) {
    await model.script({
      toolCalls: 1,
      tool: { name: 'exec_command', args: { tabIdOrName, command: 'df' } },
    });
    await host.gateway.dispatchTask('commands', 'And now?');
    // The host keeps what its client has seen, and that holds the whole history.
    host.events.length = 0;
    sizes.push(heapMb());
  }
  const commands = host.terminalService.getCommandTasks(tabIdOrName);
  if (commands.length !== COMMAND_RUNS) throw new Error(`Only ${commands.length} commands have run.`);
  return sizes.at(-1)! - sizes[0]!;
}

async function measure(): Promise<void> {
  const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
  const model = new ModelThread();
  const port = await model.next<number>();
  const host = new AgentHost({
    directory,
    baseUrl: `http://127.0.0.1:${port}/v1`,
    apiKey: 'key',
    models: { main: { maxTokens: 1e9 } },
    settings: {
      recursionLimit: 10_000,
      experimental: {
        taskFinishGuardEnabled: false,
        runtimeThinkingCorrectionEnabled: false,
        execCommandActionModelEnabled: false,
      },
    },
  });
  host.agent.setPluginTools([{ name: 'tick', handler: () => 'tock' }]);
  console.log = () => {};
  const print = (line: string) => process.stdout.write(`${line}\n`);
  try {
    await measureRuns(host, model, LENGTHS[0]!); // Warms up.
    let worstOverhead = 0;
    for (const length of LENGTHS) {
      const { firstRequest, step, stop } = await measureRuns(host, model, length);
      const bare = await measureBareRequests(host, model, length);
      worstOverhead = Math.max(worstOverhead, step - bare);
      const figures = { 'first request': firstRequest, 'tool step': step, 'bare request': bare, stop };
      const texts = Object.entries(figures).map(([name, ms]) => `${name} ${ms.toFixed(1)} ms`);
      print(`${length} stored messages: ${texts.join(', ')}`);
    }
    const growth = await measureMemory(host, model);
    print(`${MEMORY_STEPS} steps over ${MEMORY_LENGTH} messages: ${growth.toFixed(1)} MB more memory`);
    const left = await measureFinishedRuns(host, model, directory);
    print(
      `${COMMAND_RUNS} finished runs over as many, with a command each: ${left.toFixed(1)} MB more memory`,
    );
    print(
      `a tool step costs at most ${worstOverhead.toFixed(1)} ms more than its request (limit ${MAX_STEP_OVERHEAD_MS} ms)`,
    );
    if (worstOverhead > MAX_STEP_OVERHEAD_MS || Math.max(growth, left) > MAX_GROWTH_MB) process.exitCode = 1;
  } finally {
    await host.close();
    await model.stop();
    rmSync(directory, { recursive: true });
  }
}

if (isMainThread) await measure();
else serveModel();
