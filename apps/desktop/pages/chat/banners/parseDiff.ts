export interface DiffLine {
  kind: 'meta' | 'add' | 'del' | 'ctx';
  text: string;
}

const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/;

/** Inside a hunk "---" is a removed SQL comment or YAML separator; only outside is it a file's header. */
export function parseDiff(diff: string | undefined): { lines: DiffLine[]; added: number; removed: number } {
  // What the hunk still holds of the old and the new file; endless where its header does not say.
  let [oldLeft, newLeft] = [0, 0];
  const kindOf = (text: string): DiffLine['kind'] => {
    if (text.startsWith('@@')) {
      const counts = HUNK_HEADER.exec(text);
      [oldLeft, newLeft] = counts ? [Number(counts[1] ?? 1), Number(counts[2] ?? 1)] : [Infinity, Infinity];
      return 'meta';
    }
    if (text.startsWith('diff ')) [oldLeft, newLeft] = [0, 0];
    if (oldLeft <= 0 && newLeft <= 0 && /^(diff |index |\+\+\+|---)/.test(text)) return 'meta';
    if (/^[- ]/.test(text)) oldLeft--;
    if (/^[+ ]/.test(text)) newLeft--;
    if (text.startsWith('+')) return 'add';
    return text.startsWith('-') ? 'del' : 'ctx';
  };
  const lines = diff ? diff.split('\n').map((text) => ({ kind: kindOf(text), text })) : [];
  const count = (kind: DiffLine['kind']) => lines.filter((line) => line.kind === kind).length;
  return { lines, added: count('add'), removed: count('del') };
}
