const USUAL_BLANKS_PER_TAB = 4;

/** A line of a quote beside the line that stands there in the file. */
export interface Counterpart {
  quoted: string;
  standing: string;
}

export function indentationOf(line: string): string {
  return line.slice(0, line.length - line.trimStart().length);
}

/**
 * Whether the new lines are indented as the file is, although the quote was not. The first lines that tell quote and file
 * apart decide.
 */
export function isIndentedLikeFile(pairs: Iterable<Counterpart & { written: string }>): boolean {
  for (const { quoted, standing, written } of pairs) {
    if (indentationOf(quoted) !== indentationOf(standing))
      return indentationOf(written) === indentationOf(standing);
  }
  return false;
}

/**
 * Gives a new line the indentation that the file has for its depth in the quote. Undefined where the lines `beside` it stand
 * at different depths, although they were quoted at one.
 */
export function indentLike(
  line: string,
  beside: readonly Counterpart[],
  known: readonly Counterpart[],
): string | undefined {
  if (line.trim() === '' || !beside[0]) return line;
  const written = indentationOf(line);
  const isAtDepth = ({ quoted }: Counterpart) => indentationOf(quoted) === written;
  const depths = new Set(beside.filter(isAtDepth).map(({ standing }) => indentationOf(standing)));
  if (depths.size > 1) return;
  const elsewhere = known.find(isAtDepth);
  const depth =
    [...depths][0] ?? (elsewhere ? indentationOf(elsewhere.standing) : shiftFrom(beside[0], written, known));
  return depth + line.trimStart();
}

/** An indentation that the quote does not have, by how much it differs from that of a line beside it. */
function shiftFrom(
  { quoted, standing }: Counterpart,
  written: string,
  known: readonly Counterpart[],
): string {
  const from = indentationOf(quoted);
  const to = indentationOf(standing);
  const isTabbed = to.startsWith('\t') && !written.startsWith('\t');
  const steps = Math.round((written.length - from.length) / (isTabbed ? measureTab(known) : 1));
  if (steps < 0) return to.slice(0, Math.max(0, to.length + steps));
  return to + (isTabbed ? '\t'.repeat(steps) : written.slice(from.length));
}

/** How many blanks the quote has for one tab of the file. */
function measureTab(known: readonly Counterpart[]): number {
  const depths = known
    .map(({ quoted, standing }) => ({
      blanks: indentationOf(quoted).length,
      tabs: indentationOf(standing).length,
    }))
    .sort((a, b) => a.tabs - b.tabs);
  const [least, most] = [depths[0]!, depths.at(-1)!];
  const measured = (most.blanks - least.blanks) / (most.tabs - least.tabs);
  return measured > 0 ? measured : USUAL_BLANKS_PER_TAB;
}
