import { type Reading, readCommand } from '../command-lines/readCommand.ts';
import { rulePattern } from './rulePattern.ts';

/** A star stands for words of its own behind letters and in front of an option, as in `rm -r*` and `rm *-r *`. */
const GLUED_STAR = /(?<=\s-[a-z]{1,4})(?=\*)|(?<=\*)(?=--?[a-z])/gi;

export interface BanPattern {
  program: RegExp;
  covers: (command: Reading) => boolean;
}

/**
 * One for each way to read the rule. It covers a command that has the options of the rule, in any order and spelling, and
 * otherwise its words: who forbids `rm -rf *` means `rm x --force -r` too. A rule for a program alone needs no more than
 * its text.
 */
export function banPatterns(rule: string, isWindows: boolean): BanPattern[] {
  const readings = readCommand(rule.trim().replaceAll(GLUED_STAR, ' ').split(/\s+/), isWindows);
  return readings.flatMap(({ words, options }) => {
    if (options.length === 0 && /^\*?$/.test(words[1] ?? '')) return [];
    const isOpen = rule.endsWith('*') && !words.at(-1)!.endsWith('*');
    const pattern = rulePattern([...words, ...(isOpen ? ['*'] : [])].join(' '), isWindows);
    const needed = options.map((name) => ({ name, option: rulePattern(name, isWindows) }));
    return {
      program: rulePattern(words[0]!, isWindows),
      covers({ words, options, takesBeginnings }) {
        // Without a value, the rule means the option with any.
        const given = options.flatMap((option) => [option, option.replace(/=.*/s, '')]);
        return (
          pattern.test(words.join(' ')) &&
          needed.every(({ name, option }) =>
            given.some((other) => option.test(other) || (takesBeginnings && startsWith(name, other))),
          )
        );
      },
    };
  });
}

const startsWith = (text: string, start: string) => text.toLowerCase().startsWith(start.toLowerCase());
