import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { isObservable, observable } from 'mobx';

/**
 * The messages of a session by id. Each becomes observable when it is first asked for: of a long chat only a few are
 * ever shown, and making all of them so would take longer than loading them. Which ids there are, the session tells.
 */
export class MessageTable {
  #messages = new Map<string, UiMessage>();

  /** The same record for as long as the message is held; it changes in place. */
  get(id: string): UiMessage | undefined {
    const held = this.#messages.get(id);
    if (!held || isObservable(held)) return held;
    const message = observable(held, {}, { deep: false });
    this.#messages.set(id, message);
    return message;
  }

  /** For a pass over all messages, which must neither change them nor count on hearing of their changes. */
  peek(id: string): Readonly<UiMessage> | undefined {
    return this.#messages.get(id);
  }

  keys(): Iterable<string> {
    return this.#messages.keys();
  }

  put(message: UiMessage): void {
    this.#messages.set(message.id, renewed(this.#messages.get(message.id), message));
  }

  /** Afterwards `keys` has their order. */
  replaceAll(messages: readonly UiMessage[]): void {
    const before = this.#messages;
    this.#messages = new Map();
    for (const message of messages) this.#messages.set(message.id, renewed(before.get(message.id), message));
  }

  delete(id: string): void {
    this.#messages.delete(id);
  }
}

/** A row that shows the message keeps its record, whatever replaces the message. */
function renewed(held: UiMessage | undefined, message: UiMessage): UiMessage {
  if (!held || held === message || !isObservable(held)) return message;
  for (const field of Object.keys(held)) if (!(field in message)) Reflect.deleteProperty(held, field);
  return Object.assign(held, message);
}
