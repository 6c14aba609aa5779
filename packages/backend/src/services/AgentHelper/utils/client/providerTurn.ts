import { createHash } from 'node:crypto';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

/** The key in `additional_kwargs` under which an answer keeps its `ProviderTurn`. */
const PROVIDER_TURN_KEY = '_korvashProviderTurn';

/** The names under which thoughts come as one text. */
const THOUGHT_FIELDS = ['reasoning_content', 'reasoning'] as const;

/**
 * What came with an answer besides its words and calls, and goes back as it came: with its thoughts a model goes on
 * where it has stopped, and some refuse the conversation without them.
 */
export interface ProviderTurn {
  /** From where it came. Nobody else gets any of it: they could not read it, and some refuse what they do not know. */
  origin: string;
  /** Members of the message: thoughts, under the name by which they came. */
  thoughts?: PlainObject;
  /** The `extra_content` of the calls that had one, by their ids and in their order. */
  callExtras?: [id: string, extra: unknown][];
  /** The items of an answer by the Responses interface. What they call stands in the answer alone. */
  items?: PlainObject[];
}

/** Names a model at its address, as one account sees it. The name tells nothing of the key. */
export function nameOrigin(...parts: string[]): string {
  return createHash('sha256').update(parts.join('\n')).digest('base64url').slice(0, 16);
}

export function providerTurnOf({ data }: ChatMessage, origin: string): ProviderTurn | undefined {
  const turn = data.additional_kwargs?.[PROVIDER_TURN_KEY] as ProviderTurn | undefined;
  return turn?.origin === origin ? turn : undefined;
}

/** Gathers a turn while its answer arrives. */
export class TurnRecorder {
  readonly #thoughts: PlainObject = {};
  readonly #details: PlainObject[] = [];
  readonly #items: PlainObject[] = [];

  add(delta: PlainObject): void {
    for (const field of THOUGHT_FIELDS) {
      const thought = delta[field];
      if (typeof thought === 'string') this.#thoughts[field] = `${this.#thoughts[field] ?? ''}${thought}`;
    }
    for (const detail of listOf(delta.reasoning_details)) this.#addDetail(detail);
    for (const { arguments: _, ...item } of listOf(delta.output_items)) this.#items.push(item);
  }

  /** The marks by which the answer keeps the turn; none where nothing was attached. */
  finish(origin: string, callExtras: ProviderTurn['callExtras'] = []): Record<string, ProviderTurn> {
    const thoughts = {
      ...this.#thoughts,
      ...(this.#details.length > 0 && { reasoning_details: this.#details }),
    };
    const turn = {
      ...(Object.keys(thoughts).length > 0 && { thoughts }),
      ...(callExtras.length > 0 && { callExtras }),
      ...(this.#items.length > 0 && { items: this.#items }),
    };
    return Object.keys(turn).length > 0 ? { [PROVIDER_TURN_KEY]: { origin, ...turn } } : {};
  }

  /** A text comes in pieces, and its signature with the last of them. */
  #addDetail(detail: PlainObject): void {
    const last = this.#details.at(-1);
    const field = ['text', 'summary'].find((name) => typeof detail[name] === 'string');
    if (!last || !field || last.type !== detail.type || last.index !== detail.index) {
      this.#details.push({ ...detail });
      return;
    }
    const known = Object.entries(detail).filter(([, value]) => value != null);
    Object.assign(last, Object.fromEntries(known), { [field]: `${last[field] ?? ''}${detail[field]}` });
  }
}

function listOf(value: unknown): PlainObject[] {
  return Array.isArray(value) ? value.filter(isPlainObject) : [];
}
