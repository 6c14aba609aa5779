// Puts one question to the server on this machine and prints what the agent does and says: all that a small client needs.

import { createInterface } from 'node:readline/promises';
import { parsePort } from '@tovrel/backend/services/Gateway/websocket/gatewayPolicy.ts';
import type { AgentEvent } from '@tovrel/shared/agentEvents.ts';
import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settingsDefaults.ts';

const question = process.argv.slice(2).join(' ');
const sessionId = crypto.randomUUID();
const port = parsePort(process.env.KORBACKEND_WS_PORT, DEFAULT_GATEWAY_PORT);
const socket = new WebSocket(`ws://127.0.0.1:${port}`);

const send = (method: string, params: object, id?: number) =>
  socket.send(JSON.stringify({ id, method, params }));

socket.addEventListener('open', () => send('agent:startTask', { sessionId, userInput: question }, 1));
socket.addEventListener('error', () => {
  console.error(`No server answers on port ${port}. Start it with: npm run server`);
  process.exit(1);
});
socket.addEventListener('message', async ({ data }) => {
  const { type, payload, error } = JSON.parse(data);
  if (type === 'gateway:event' && payload.sessionId === sessionId) await show(payload.payload);
  if (type !== 'gateway:response') return;
  console.log(error?.message ?? '');
  process.exit(error ? 1 : process.exitCode);
});

async function show(event: AgentEvent): Promise<void> {
  if (event.type === 'say') process.stdout.write(event.content);
  if (event.type === 'command_started') console.log(`$ ${event.command}`);
  if (event.type === 'error') {
    console.error(event.message);
    process.exitCode = 1;
  }
  if (event.type !== 'command_ask') return;
  const prompt = createInterface({ input: process.stdin, output: process.stdout });
  const answer = await prompt.question(`The agent wants to run: ${event.command}\nAllow it? (y/N) `);
  prompt.close();
  const decision = /^y/i.test(answer) ? 'allow' : 'deny';
  send('agent:replyCommandApproval', { approvalId: event.approvalId, decision });
}
