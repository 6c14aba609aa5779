import { randomUUID } from 'node:crypto';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { findBuiltInTool, WORKING_TOOLS } from '../../AgentHelper/catalogue/builtInToolInfo.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { getEffectiveMaxTokensFromBinding } from '../sessions/SessionModelBindings.ts';

/** The part of a model's window that its instructions and tools may take before the rarer tools are left out. */
const FIXED_SHARE = 0.5;
/** With more than this, a conversation has no room beside them. */
const MAX_FIXED_SHARE = 0.7;
/** A provider that has counted less than this part of a request has not read the rest. */
const READ_SHARE = 0.33;
/** No server cuts a request down to less; such a count means something else. */
const LEAST_READ_TOKENS = 1000;

const written = (tokens: number) => Math.round(tokens).toLocaleString('en');

/**
 * The tools for which the model has room. Where all of them would fill half of its window, it gets those that terminals,
 * files and hosts need, and whatever the user has added.
 */
export function fitTools(
  run: AgentRun,
  messages: readonly ChatMessage[],
  tools: FunctionTool[],
): FunctionTool[] {
  const window = getEffectiveMaxTokensFromBinding(run.binding);
  const measure = (offered: FunctionTool[]) => measureFixed(messages, offered);
  if (window <= 0 || measure(tools) <= window * FIXED_SHARE) return tools;
  const needed = tools.filter(({ function: { name } }) => WORKING_TOOLS.has(name) || !findBuiltInTool(name));
  const name = run.binding.modelName;
  const problem = describeLackOfRoom(run, messages, needed);
  if (problem) tellOnce(run, problem);
  else if (needed.length < tools.length) {
    tellOnce(
      run,
      `"${name}" has a window of ${written(window)} tokens, of which all tools would fill more than half. ` +
        `It gets the ${needed.length} of ${tools.length} that terminals, files and hosts need.`,
    );
  }
  return needed;
}

/** Says how large the model's window would have to be, where its instructions and tools leave no room to work. */
export function describeLackOfRoom(
  { binding }: AgentRun,
  messages: readonly ChatMessage[],
  tools: FunctionTool[],
): string | undefined {
  const window = getEffectiveMaxTokensFromBinding(binding);
  const fixed = measureFixed(messages, tools);
  if (fixed <= window * MAX_FIXED_SHARE) return;
  const least = Math.ceil(fixed / MAX_FIXED_SHARE / 1000) * 1000;
  return (
    `"${binding.modelName}" has a window of ${written(window)} tokens, and its instructions and tools alone take ` +
    `${written(fixed)}. Choose a model with at least ${written(least)}, or give this one more where it runs.`
  );
}

/** Tells of a server that silently cuts a request down to a smaller window than the model has. */
export function checkReadTokens(
  run: AgentRun,
  messages: readonly ChatMessage[],
  tools: FunctionTool[],
  readTokens: number,
): void {
  const sent = TokenManager.estimateMessages(messages) + measureTools(tools);
  if (readTokens < LEAST_READ_TOKENS || readTokens >= sent * READ_SHARE) return;
  tellOnce(
    run,
    `"${run.binding.modelName}" has read only ${written(readTokens)} of some ${written(sent)} tokens: its server cuts what ` +
      'it is sent, so the model knows neither its instructions nor its tools. Give it a larger context there. ' +
      'Ollama takes it from its environment: OLLAMA_CONTEXT_LENGTH=32768 or more.',
  );
}

function measureFixed(messages: readonly ChatMessage[], tools: FunctionTool[]): number {
  const instructions = messages.slice(0, TokenManager.countLeadingSystemMessages(messages));
  return TokenManager.estimateMessages(instructions) + measureTools(tools);
}

function measureTools(tools: FunctionTool[]): number {
  return tools.length > 0 ? TokenManager.estimate(JSON.stringify(tools)) : 0;
}

/** Shows a warning in a chat that does not hold it yet. */
function tellOnce({ runtime, sessionId, publish }: AgentRun, message: string): void {
  const shown = runtime.services.uiHistoryService.getMessages(sessionId);
  if (shown.some(({ type, content }) => type === 'alert' && content === message)) return;
  publish({ type: 'alert', messageId: randomUUID(), message, level: 'warning' });
}
