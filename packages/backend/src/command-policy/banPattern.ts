import { rulePattern } from './rulePattern.ts';

/** Options, each with a value or none, as far as a text tells; without the limit some texts would take for ever. */
const OPTIONS = '(?: -[^ ]*(?: [^- ][^ ]*)?){0,16}';

const SHORT_OPTIONS = /(?: -[A-Za-z\d]+)+(?= |$)/g;

/**
 * Matches what `rulePattern` does, once `sortOptions` has been there, with further options between the words: who forbids
 * `kubectl delete *` means `kubectl -n prod delete pod` too.
 */
export function banPattern(rule: string, ignoresCase: boolean): RegExp {
  return rulePattern(sortOptions(rule), ignoresCase, `${OPTIONS} `);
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
