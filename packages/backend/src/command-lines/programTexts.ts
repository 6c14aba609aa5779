/** What a program looks for or shows, as far as it ends in its line. An operand stands in front of a division. */
const TEXT_OR_PATTERN = /(["'])(?:\\.|(?!\1)[^\\\n])*\1|(?<![\w)\]]\s*)\/(?:\\.|[^/\\\n])+\//g;

const STARTS_COMMANDS = /system|popen|exec|spawn|subprocess|command|\bsh\b|qx|`/i;
/** In awk, only these do. */
const AWK_STARTS_COMMANDS = /\bsystem\s*\(|(?<!\|)\|(?!\|)/;
const DELETES_FILES = /\b(os\.remove|unlink\w*|rmtree|rmSync|rm_rf?)\b/;

/** Between the items of a list, or a program and the list of its arguments. */
const BETWEEN_ITEMS = /(["'])\s*,\s*\[?\s*\1/g;
const QUOTED = /(["'`])((?:\\.|(?!\1)[^\\])*)\1/gs;

/** What the program may have a shell run, as far as it stands there: each of its texts, if it starts anything at all. */
export function findShellTexts(program: string, isAwk: boolean): string[] {
  const startsCommands = isAwk ? AWK_STARTS_COMMANDS : STARTS_COMMANDS;
  const texts = program.replaceAll(BETWEEN_ITEMS, ' ').matchAll(QUOTED);
  return [
    ...(startsCommands.test(program.replaceAll(TEXT_OR_PATTERN, ''))
      ? Array.from(texts, ([, , text = '']) => text)
      : []),
    ...(DELETES_FILES.test(program) ? ['rm -rf'] : []),
  ];
}
