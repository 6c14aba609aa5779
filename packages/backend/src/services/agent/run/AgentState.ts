import type { ChatMessage, ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';

export interface TokenState {
  /** What the provider counted for the latest model call. */
  current_tokens: number;
  max_tokens: number;
}

/** What the steps of a run hand on to each other. */
export interface AgentState {
  messages: readonly ChatMessage[];
  token_state: TokenState;
  /** The calls of the model's latest answer that have not run yet. */
  pendingToolCalls: readonly ChatToolCall[];
  completionGuardDecision: 'continue' | 'end';
  /** How often the completion audit has sent the model back to work. */
  guardContinueCount: number;
  modelRequestPassCount: number;
}

type Replaced = Omit<AgentState, 'messages' | 'token_state'>;

/** What a step changes; an absent field stays as it is. */
export interface AgentStateUpdate extends Partial<Replaced> {
  /** A list takes the place of the history, a single message is appended to it. */
  messages?: ChatMessage | readonly ChatMessage[];
  token_state?: Partial<TokenState>;
}

type MergeRules = {
  [Field in keyof AgentState]: (
    current: AgentState[Field],
    update: NonNullable<AgentStateUpdate[Field]>,
  ) => AgentState[Field];
};

const replace = <Value>(_current: Value, update: Value) => update;

const MERGE_RULES: MergeRules = {
  messages: (current, update) => ('type' in update ? [...current, update] : update),
  token_state: (current, update) => ({ ...current, ...update }),
  pendingToolCalls: replace,
  completionGuardDecision: replace,
  guardContinueCount: replace,
  modelRequestPassCount: replace,
};

export function createAgentState(messages: readonly ChatMessage[]): AgentState {
  return {
    messages,
    token_state: { current_tokens: 0, max_tokens: 0 },
    pendingToolCalls: [],
    completionGuardDecision: 'end',
    guardContinueCount: 0,
    modelRequestPassCount: 0,
  };
}

export function mergeAgentState(state: AgentState, update: AgentStateUpdate): AgentState {
  const merged = { ...state };
  for (const field of Object.keys(update) as (keyof AgentState)[]) mergeField(merged, update, field);
  return merged;
}

function mergeField<Field extends keyof AgentState>(
  state: AgentState,
  update: AgentStateUpdate,
  field: Field,
): void {
  const value = update[field];
  if (value === undefined || value === null) return;
  state[field] = MERGE_RULES[field](state[field], value);
}
