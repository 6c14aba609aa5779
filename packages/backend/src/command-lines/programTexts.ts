/** Languages whose programs often stand in a line, behind `-c` or `-e` or in a here-document. */
const INTERPRETER = /^(bun|deno|lua|node(js)?|perl|php|python[\d.]*|[gmn]?awk|ruby)$/;

export const isInterpreter = (name: string) => INTERPRETER.test(name);

const STARTS_COMMANDS = /system|popen|exec|spawn|subprocess|command|\bsh\b|qx|`/i;
const DELETES_FILES = /\b(os\.remove|unlink\w*|rmtree|rmSync|rm_rf?)\b/;

/** Between the items of a list, or a program and the list of its arguments. */
const BETWEEN_ITEMS = /(["'])\s*,\s*\[?\s*\1/g;
const QUOTED = /(["'`])((?:\\.|(?!\1)[^\\])*)\1/gs;

/** What the program may have a shell run, as far as it stands there: each of its texts, if it starts anything at all. */
export function findShellTexts(program: string): string[] {
  const texts = program.replaceAll(BETWEEN_ITEMS, ' ').matchAll(QUOTED);
  return [
    ...(STARTS_COMMANDS.test(program) ? Array.from(texts, ([, , text = '']) => text) : []),
    ...(DELETES_FILES.test(program) ? ['rm -rf'] : []),
  ];
}
