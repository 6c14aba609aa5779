import { SAME_COMMANDS } from './programs.ts';
import { type Reading, readCommand } from './readCommand.ts';

const PLACEHOLDER = /[A-Z]{2,}/g;

const CLASSES = SAME_COMMANDS.map((commands) =>
  commands.map((command) => {
    const { words, options } = readCommand(command.split(' '))[0]!;
    const text = words
      .join(' ')
      .replaceAll('.', '\\.')
      .replace(/ REST$/, '(?: REST)?');
    const pattern = text.replaceAll(PLACEHOLDER, (name) => `(?<${name}>${name === 'REST' ? '.*' : '\\S+'})`);
    return {
      program: words[0],
      pattern: new RegExp(`^${pattern}( .*)?$`, 's'),
      options,
      replacement: command.replaceAll(PLACEHOLDER, '$$<$&>'),
    };
  }),
);

/** All commands that do what this one does, word by word. */
export function sameCommands({ words, options }: Reading): string[][] {
  const names = options.map((option) => option.replace(/=.*/s, ''));
  const given = options.map((option) => `${/^.(=|$)/.test(option) ? '-' : '--'}${option}`);
  for (const members of CLASSES) {
    for (const { program, pattern, options: needed } of members) {
      if (program !== words[0] || !needed.every((name) => names.includes(name))) continue;
      const others = given.filter((_, index) => !needed.includes(names[index]!));
      const text = [...words, ...others].join(' ');
      if (pattern.test(text))
        return members.map(({ replacement }) => text.replace(pattern, replacement).trimEnd().split(' '));
    }
  }
  return [];
}
