import type { Terminal } from '@xterm/xterm';

/** Editors and pagers have their own use for keys that open something of ours over a shell. None of them ever sees Cmd. */
export function isForFullScreenProgram(
  { target, metaKey }: { target: EventTarget | null; metaKey: boolean },
  term: Terminal | undefined,
): boolean {
  return !metaKey && target === term?.textarea && term.buffer.active.type === 'alternate';
}
