import type { TerminalBackend } from './TerminalBackend.ts';

/** A text as a keyboard sends it. Not every program takes a line feed for Enter, and none takes both signs for one. */
export function withReturns(text: string): string {
  return text.replace(/\r?\n/g, '\r');
}

/** The one way of keys and texts to whatever runs in a tab. */
export function typeText(backend: TerminalBackend, ptyId: string, text: string): void {
  // A line feed alone is a key of its own, Ctrl-J.
  const keys = text === '\n' ? text : withReturns(text);
  backend.write(ptyId, keys);
}
