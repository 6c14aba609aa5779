import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';

/** The key in `additional_kwargs` under which an answer with tool calls keeps its `ProviderTurn`. */
const PROVIDER_TURN_KEY = '_korvashProviderTurn';

/** What a provider has attached to an answer with tool calls. Some refuse the results unless it comes back. */
export interface ProviderTurn {
  /** The model that was asked; no other gets any of this. */
  model: string;
  reasoning_content?: string;
  /** The `extra_content` of the calls that had one, by their ids and in their order. */
  callExtras?: [id: string, extra: unknown][];
}

/** The marks by which an answer keeps the turn; none where nothing was attached. */
export function keepProviderTurn(turn: ProviderTurn): Record<string, ProviderTurn> {
  return turn.reasoning_content === undefined && !turn.callExtras ? {} : { [PROVIDER_TURN_KEY]: turn };
}

export function providerTurnOf({ data }: ChatMessage, model: string): ProviderTurn | undefined {
  const turn = data.additional_kwargs?.[PROVIDER_TURN_KEY] as ProviderTurn | undefined;
  return turn?.model === model ? turn : undefined;
}
