import {
  stripKorvashOscMarkers,
  stripKorvashTextMarkers,
  stripTerminalControlSequences,
} from '../output/outputText.ts';
import type { CapturedText } from '../output/ScreenCapture.ts';
import type { CommandCaptureStatus, TerminalCommandTask } from './commandTasks.ts';

/** Final outputs longer than this are marked as such, in UTF-16 code units. */
const LONG_OUTPUT = 200_000;

/** What zsh prints before its prompt, and wipes again unless the output has ended inside a line. */
const PARTIAL_LINE_MARK = /\x1b\[7m[%#]\x1b\[27m[^\r\n]*\r \r/g;
/** Resets, keypad modes and character sets. */
const SHORT_SEQUENCE = /\x1b(?:[()][\dA-B]|[c=>78DEHM]|\[[>=!][\d;]*[a-z])/g;

export interface CommandOutput {
  output: string;
  captureStatus: CommandCaptureStatus;
}

/** An output that is known as a whole. */
export function wholeOutput(output: string): CommandOutput {
  return { output, captureStatus: output.length > LONG_OUTPUT ? 'display-truncated' : 'complete' };
}

/**
 * What a command has printed: the text on the screen, which programs may have overwritten and repainted. Where its
 * place there is not known exactly and seems empty, the streamed text counts.
 */
export function resolveCommandOutput(task: TerminalCommandTask, captured: CapturedText): CommandOutput {
  const rendered = stripMarkers(captured.text);
  if (!captured.hasEcho) {
    const result = wholeOutput(rendered);
    return captured.isTruncated ? { ...result, captureStatus: 'display-truncated' } : result;
  }
  const shown = stripEchoedCommand(rendered, task.wireCommand);
  return wholeOutput(shown.trim() ? shown : stripEchoedCommand(plainText(task.output), task.wireCommand));
}

/** Streamed output as text, without what only a screen understands. */
export function plainText(streamed: string): string {
  return stripTerminalControlSequences(
    stripMarkers(streamed).replace(PARTIAL_LINE_MARK, '').replace(SHORT_SEQUENCE, ''),
  );
}

/** Removes everything that the shell integration has printed. */
export function stripMarkers(text: string): string {
  return stripKorvashTextMarkers(stripKorvashOscMarkers(text));
}

/** Drops the lines that show the typed command, each after its prompt, and the white space at the end. */
export function stripEchoedCommand(output: string, command: string): string {
  if (!command.trim()) return output.trimEnd();
  const lines = output.split(/\r?\n/);
  const typed = command.split('\n');
  let echoed = 0;
  while (echoed < typed.length && lines[echoed]?.includes(typed[echoed]!)) echoed++;
  return lines.slice(echoed).join('\n').trimEnd();
}
