import type { ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { findBuiltInTool } from '../../AgentHelper/catalogue/builtInToolInfo.ts';

/** A call as a model delivers it: its arguments may be missing or a text, and what is wrong with them an error. */
export interface RawToolCall {
  id?: unknown;
  name?: unknown;
  args?: unknown;
  error?: unknown;
}

/** Chooses which calls of one answer run before the model is asked again. */
export function chooseToolCalls(toolCalls: readonly RawToolCall[]): ChatToolCall[] {
  const calls = reconcileToolCalls(toolCalls);
  if (calls.length > 1 && calls.some(({ name }) => findBuiltInTool(name)?.runs === 'alone')) {
    return calls.slice(0, 1);
  }
  const skillCall = calls.find(({ name }) => name === 'skill');
  return skillCall ? [skillCall] : calls;
}

/** Drops calls without a name and repeated ones, and reads arguments that came as text. */
export function reconcileToolCalls(toolCalls: readonly RawToolCall[]): ChatToolCall[] {
  const seen = new Set<string>();
  const isNew = (key: string) => !seen.has(key) && seen.add(key) !== undefined;
  return toolCalls.flatMap((call): ChatToolCall[] => {
    if (!isPlainObject(call) || typeof call.name !== 'string' || call.name === '') return [];
    const { name, error } = call;
    const id = typeof call.id === 'string' ? call.id : '';
    const args = parseToolArguments(call.args);
    if (id && !isNew(`id:${id}`)) return [];
    if (!isNew(`${name}::${JSON.stringify(args)}`)) return [];
    return [{ id, name, args, type: 'tool_call', ...(typeof error === 'string' && { error }) }];
  });
}

/** Arguments that cannot be read are none: the tool then says what it misses. */
export function parseToolArguments(args: unknown): Record<string, unknown> {
  if (typeof args !== 'string') return asRecord(args);
  try {
    return asRecord(JSON.parse(args));
  } catch {
    return {};
  }
}

export function canRunInParallel(toolCalls: readonly ChatToolCall[]): boolean {
  if (toolCalls.length < 2 || toolCalls.some(({ error }) => error)) return false;
  const tools = toolCalls.map(({ name }) => findBuiltInTool(name));
  if (!tools.every((tool) => tool?.runs === 'side by side')) return false;
  if (tools.filter((tool) => tool?.worksOnManyTabs).length > 1) return false;
  const terminals = toolCalls.map(({ args }) => args.terminalId || args.target).filter(Boolean);
  return new Set(terminals).size === terminals.length;
}
