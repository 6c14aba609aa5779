import { rulePattern } from './rulePattern.ts';

/** Options, each with a value or none, as far as a text tells; without the limit some texts would take for ever. */
const OPTIONS = '(?: -[^ ]*(?: [^- ][^ ]*)?){0,16}';

/** An option may stand behind whatever else there is. */
const ANY_WORDS = '(?: [^ ]+){0,16}';

const SHORT_OPTIONS = /(?: -[A-Za-z\d]+)+(?= |$)/g;

/**
 * Matches what `rulePattern` does, once `sortOptions` has been there, with more between the words: who forbids
 * `kubectl delete *` and `git push --force *` means `kubectl -n prod delete pod` and `git push origin --force` too.
 */
export function banPattern(rule: string, ignoresCase: boolean): RegExp {
  const gapBefore = (word: string) => `${word.startsWith('-') ? ANY_WORDS : OPTIONS} `;
  return rulePattern(sortOptions(rule), ignoresCase, gapBefore);
}

/** Writes `-rf`, `-fr` and `-f -r` in one way. */
export function sortOptions(text: string): string {
  return text.replaceAll(SHORT_OPTIONS, (options) => {
    const letters = new Set(options.replaceAll(/[ -]/g, ''));
    return [...letters]
      .sort()
      .map((letter) => ` -${letter}`)
      .join('');
  });
}
