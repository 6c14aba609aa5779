import { recallsHistory } from '../../../../util/text/recallsHistory.ts';
import type { BegunLine } from '../../../terminal/commands/CommandLine.ts';
import { C0_NAME_BY_CHAR, CONTROL_CHARACTERS } from '../../catalogue/controlCharacters.ts';

/** What keys mean that are typed behind a line that may have been begun before. */
export interface TypedKeys {
  /**
   * The command lines for the policy to judge: Enter ends a line, and any other control character stands on a line of its
   * own, so that a rule for `reboot` also meets `reboot` followed by Enter.
   */
  lines: string;
  /** Whether a shell may run something else: an earlier line, or one that the keys have completed or changed. */
  mayRunOther: boolean;
}

/**
 * Keys that put nothing on a line: they end a program or a line, begin it anew, draw it again, or leave an editor's
 * insert mode, also to save and quit.
 */
const HARMLESS_KEYS = /[\r\n\x03\x04\x07\x0c\x11\x15\x1a\x1c]|\x1b(?=$|\x1b|:[a-z]{1,3}!?[\r\n])/g;

export function readTypedKeys(begun: BegunLine, typed: string): TypedKeys {
  const keys = begun.keys + typed;
  const lines = keys
    .replaceAll(/[\x00-\x1f\x7f]/g, (character) =>
      character === '\r' || character === '\n' ? '\n' : `\n${C0_NAME_BY_CHAR.get(character)}\n`,
    )
    .replaceAll(/\n+/g, '\n')
    .replaceAll(/^\n|\n$/g, '');
  const changesLine = /[\x00-\x1f\x7f]/.test(keys.replaceAll(HARMLESS_KEYS, ''));
  const mayRunOther = begun.isContinued || changesLine || recallsHistory(lines);
  return { lines, mayRunOther };
}

const ARROWS: Record<string, string> = { A: 'Up', B: 'Down', C: 'Right', D: 'Left' };
const KEY_NAMES = new Map(
  CONTROL_CHARACTERS.map(({ character, name, key }) => [character, key?.split(' / ')[0] ?? name]),
);

/** The keys as a reader of the question knows them, such as "reboot[Enter]". */
export function describeKeys(keys: string): string {
  return keys
    .replaceAll(/\x1b[[O]([A-D])/g, (_, direction) => `[${ARROWS[direction]}]`)
    .replaceAll(/[\x00-\x1f\x7f]/g, (character) => `[${KEY_NAMES.get(character)}]`);
}
