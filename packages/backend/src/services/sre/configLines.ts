import { tryCompilePattern } from '../../util/text/userPatterns.ts';

export interface DriftLine {
  line: string;
  kind: 'added' | 'removed';
}

export interface ConfigDifference {
  /** In force, but not expected. */
  added: DriftLine[];
  /** Expected, but not in force. */
  removed: DriftLine[];
}

/** The lines that matter, without trailing blanks. A pattern that does not compile ignores nothing. */
export function normalize(text: string, ignorePatterns: readonly string[] = []): string[] {
  const searches = ignorePatterns.map(tryCompilePattern);
  return text
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line) => line !== '' && !searches.some((search) => search?.(line)));
}

/** Compares as sets: a line that only moved or stands more often is no difference. */
export function diffConfigs(expected: readonly string[], actual: readonly string[]): ConfigDifference {
  const only = (lines: readonly string[], others: Set<string>, kind: DriftLine['kind']) =>
    lines.filter((line) => !others.has(line)).map((line) => ({ line, kind }));
  return {
    added: only(actual, new Set(expected), 'added'),
    removed: only(expected, new Set(actual), 'removed'),
  };
}

/** Short enough for people to compare at a glance; no defence against forgery. */
export function hashLines(lines: readonly string[]): string {
  const text = lines.join('\n');
  let hash = 0;
  for (let index = 0; index < text.length; index++) hash = (hash * 31 + text.charCodeAt(index)) >>> 0;
  return hash.toString(36);
}
