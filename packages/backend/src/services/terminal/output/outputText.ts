import { WINDOWS_TASK_FINISH_PREFIX } from '../shell/shellIntegrationMarkers.ts';

export const CSI_SEQUENCE = /\x1b\[[0-9;?]*[\x20-\x2f]*[\x40-\x7e]/g;
// A sequence without an end is matched as well, and stays: else the search for one would begin anew, and in vain, at each
// of a hundred thousand beginnings.
const OSC_MARKER = /\x1b\]1337;korvash_(?:preexec|precmd|line|edit|path)[^\x07]*(\x07|$)/g;
const OSC_SEQUENCE = /\x1b\][^\x07]*?(\x07|\x1b\\|$)/g;
const TASK_FINISH_LINE = new RegExp(`${WINDOWS_TASK_FINISH_PREFIX}[^\\r\\n]*(?:\\r\\n|\\n|\\r)?`, 'g');

const BEGUN_SEQUENCE = /^\x1b(?:[ -/]*|\[[0-?]*[ -/]*|[\]PX^_][^\x07]*)$/;

/** The sequence at the end of the text whose rest is still to come. */
export function begunSequence(text: string): string {
  const tail = text.slice(text.lastIndexOf('\x1b'));
  return BEGUN_SEQUENCE.test(tail) ? tail : '';
}

/** Removes every complete shell-integration sequence. */
export function stripKorvashOscMarkers(text: string): string {
  return text.includes('\x1b]1337;korvash_') ? text.replace(OSC_MARKER, keepUnfinished) : text;
}

/** Removes every task-finish line with its line break. */
export function stripKorvashTextMarkers(text: string): string {
  return text.includes(WINDOWS_TASK_FINISH_PREFIX) ? text.replace(TASK_FINISH_LINE, '') : text;
}

/** Removes terminal sequences and control characters; tab, line feed and a lone ESC stay. */
export function stripTerminalControlSequences(text: string): string {
  return text
    .replace(OSC_SEQUENCE, keepUnfinished)
    .replace(CSI_SEQUENCE, '')
    .replace(/[\x00-\x08\x0b-\x1a\x1c-\x1f\x7f]/g, '');
}

/** For patterns whose group is the end of a sequence, and which match one without an end as well. */
export function keepUnfinished(sequence: string, end: string | undefined): string {
  return end ? '' : sequence;
}
