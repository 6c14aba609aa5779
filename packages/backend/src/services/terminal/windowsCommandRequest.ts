import { setTimeout as sleep } from 'node:timers/promises';
import type { HeadlessScreen } from './HeadlessScreen.ts';
import {
  type CommandTrackingToken,
  isTerminalFileSystemBackend,
  type TerminalBackend,
} from './TerminalBackend.ts';
import { isWindowsPromptRendered } from './windowsPromptText.ts';

/** The terminal still receives the shell's own prompt for a moment after a command has ended. */
const QUIET_MS = 1000;
/** A program left in the background may print for ever. */
const QUIET_LIMIT_MS = 10_000;

/** A prompt that the command has redefined is never recognised. */
const PROMPT_LIMIT_MS = 5000;
const PROMPT_ROWS = 7;

/**
 * Leaves a command in the file that the shell reads before its next prompt. Answers false when the tab has no such
 * file, or it cannot be written, and the command must be typed.
 */
export async function leaveCommandRequest(
  backend: TerminalBackend,
  ptyId: string,
  { dispatchMode, commandRequestPath }: CommandTrackingToken,
  command: string,
): Promise<boolean> {
  if (dispatchMode !== 'prompt-file' || !commandRequestPath || !isTerminalFileSystemBackend(backend))
    return false;
  try {
    await backend.writeFile(ptyId, commandRequestPath, Buffer.from(command).toString('base64'));
    return true;
  } catch {
    return false;
  }
}

/** Waits until a tab has received nothing for a while, within a limit. */
export async function waitForQuiet(lastOutputAtMs: () => number, ended: AbortSignal): Promise<void> {
  const limit = Date.now() + QUIET_LIMIT_MS;
  while (!ended.aborted) {
    const now = Date.now();
    const restMs = Math.min(lastOutputAtMs() + QUIET_MS, limit) - now;
    if (restMs <= 0) return;
    await sleep(restMs, undefined, { signal: ended }).catch(() => {});
  }
}

/** Waits until the prompt that follows a typed command is on the screen, within a limit. */
export function waitForWindowsPrompt(screen: HeadlessScreen, cwd: string | undefined): Promise<void> {
  const shows = () => {
    const lastLine = screen.cursorLine;
    return isWindowsPromptRendered(
      screen.textBetween(Math.max(0, lastLine - PROMPT_ROWS + 1), lastLine).split('\n'),
      cwd,
    );
  };
  return screen.until(shows, PROMPT_LIMIT_MS);
}
