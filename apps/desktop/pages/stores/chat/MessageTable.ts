import type { UiMessage } from '@tovrel/shared/chatView.ts';
import { isObservable, observable } from 'mobx';

/**
 * The messages of a session by id. Each becomes observable when it is first asked for: of a long chat only a few are
 * ever shown, and making all of them so would take longer than loading them. Which ids there are, the session tells.
 */
export class MessageTable {
  readonly #messages = new Map<string, UiMessage>();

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

  /** A row that shows the message keeps its record, whatever replaces the message. */
  put(message: UiMessage): void {
    const held = this.#messages.get(message.id);
    if (held === message) return;
    if (!held || !isObservable(held)) {
      this.#messages.set(message.id, message);
      return;
    }
    for (const field of Object.keys(held)) if (!(field in message)) Reflect.deleteProperty(held, field);
    Object.assign(held, message);
  }

  delete(id: string): void {
    this.#messages.delete(id);
  }
}
