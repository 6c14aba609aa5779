// Puts one question to the server on this machine and prints what the agent does and says: all that a small client needs.

import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ReadStream } from 'node:tty';
import { parsePort } from '@tovrel/backend/services/Gateway/websocket/gatewayPolicy.ts';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { splitHiddenCharacters } from '@tovrel/shared/chat/splitHiddenCharacters.ts';
import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settings/settingsDefaults.ts';

/** Nobody reads a question and answers it sooner. */
const READING_MS = 500;
const CTRL_C = 0x03;
const CUT_OFF = 'The run was cut off before the agent had answered.';

const question = process.argv.slice(2).join(' ').trim();
// An option would be part of the question.
if (!question || question.startsWith('--')) fail('Usage: npm run ask -- "QUESTION"');

const sessionId = crypto.randomUUID();
const port = parsePort(process.env.KORBACKEND_WS_PORT, DEFAULT_GATEWAY_PORT);
const socket = new WebSocket(`ws://127.0.0.1:${port}`);
/** Why there is no answer, as long as there is none: the server calls a stopped or failed run "ok" too. */
let failure: string | undefined = `No server answers on port ${port}. Start it with: npm run server`;

const send = (method: string, params: object, id?: number) =>
  socket.send(JSON.stringify({ id, method, params }));

socket.addEventListener('open', () => {
  failure = CUT_OFF;
  send('agent:startTask', { sessionId, userInput: question }, 1);
  // The agent would go on without its client. A second Ctrl-C does not wait for its end.
  process.once('SIGINT', () => send('agent:stopTask', { sessionId }));
});
socket.addEventListener('close', () => {
  // Nobody has said that it has ended: a tunnel may have, or the network.
  if (failure === CUT_OFF) failure += ' If the server still runs, the agent may still be at work.';
  finish();
});
socket.addEventListener('message', async ({ data }) => {
  const { type, payload, error } = JSON.parse(data);
  if (type === 'gateway:event' && payload.sessionId === sessionId) await show(payload.payload);
  if (type !== 'gateway:response') return;
  failure = error?.message ?? failure;
  finish();
});

async function show(event: AgentEvent): Promise<void> {
  if (event.type === 'say') process.stdout.write(plain(event.content));
  if (event.type === 'command_started') console.log(`\n$ ${plain(event.command)}`);
  // Whoever sees a command takes it for one that has run.
  if (event.type === 'command_finished' && event.exitCode < 0 && !event.unseen)
    console.log(plain(event.outputDelta));
  if (event.type === 'alert') console.error(`\n${plain(event.message)}`);
  // Only a run that has come to its end publishes its history.
  if (event.type === 'debug_history') failure = undefined;
  if (event.type === 'error') failure = plain(event.message);
  if (event.type !== 'command_ask') return;
  const where = event.tabName ? ` on ${plain(event.tabName)}` : '';
  const command = splitHiddenCharacters(event.command).map(({ text, isCode }) =>
    isCode ? `<${text}>` : text,
  );
  process.stdout.write(`\nThe agent needs your approval${where}: ${command.join('')}\nAllow it? (y/N) `);
  const decision = /^y/i.test(await readAnswer()) ? 'allow' : 'deny';
  send('agent:replyCommandApproval', { approvalId: event.approvalId, decision });
}

/** What others have written never steers this terminal: it could show another command than the one that is asked about. */
function plain(text: string): string {
  return text.replace(/(?!\r?\n|\t)\p{Cc}/gu, '\ufffd');
}

/** The next line of the input; the empty one when nobody is there to type it. */
async function readAnswer(): Promise<string> {
  if (process.stdin.readableEnded) return '';
  if (process.stdin.isTTY) await dropEarlyKeys(process.stdin);
  const lines = createInterface({ input: process.stdin });
  const [line = ''] = await Promise.race([once(lines, 'line'), once(lines, 'close')]);
  lines.close();
  return line;
}

/** What was typed before the question could be read is no answer to it, not even when only its Enter is still to come. */
async function dropEarlyKeys(terminal: ReadStream): Promise<void> {
  const onKeys = (keys: Buffer) => keys.includes(CTRL_C) && process.kill(process.pid, 'SIGINT');
  // Else it would keep a line until that has ended.
  terminal.setRawMode(true).on('data', onKeys).resume();
  await sleep(READING_MS);
  terminal.off('data', onKeys).pause().setRawMode(false);
}

function finish(): never {
  console.log();
  return failure === undefined ? process.exit(0) : fail(failure);
}

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}
