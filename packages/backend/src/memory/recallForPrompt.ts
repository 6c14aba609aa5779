import {
  isSectionHeading,
  type MemoryEntry,
  type MemoryHit,
  parseMemoryEntries,
  searchMemory,
} from './memoryEntries.ts';

const DEFAULT_MAX_CHARS = 12_000;
const MIN_MAX_CHARS = 2000;
const MAX_HITS = 30;

export interface RecallOptions {
  query?: string;
  maxChars?: number;
}

interface RecalledLine {
  text: string;
  section?: string;
  isHeading: boolean;
}

/**
 * The memory text that fits a prompt: all of it, else the entries that share most with the query, else the newest
 * ones. Every section from which something is shown has its heading shown once.
 */
export function recallForPrompt(memory: string, options: RecallOptions = {}): string {
  const budget = Math.max(MIN_MAX_CHARS, options.maxChars ?? DEFAULT_MAX_CHARS);
  if (memory.length <= budget) return memory;
  const entries = parseMemoryEntries(memory);
  const hits = searchMemory(memory, options.query ?? '', MAX_HITS);
  const lines =
    hits.length > 0 ? takeFitting(entriesOf(hits, entries), budget) : recallNewest(entries, budget);
  return lines.map(({ text }) => text).join('\n');
}

function entriesOf(hits: readonly MemoryHit[], entries: readonly MemoryEntry[]): MemoryEntry[] {
  const entriesByText = new Map(entries.map((entry) => [entry.text, entry]));
  return hits.flatMap(({ text }) => entriesByText.get(text) ?? []);
}

/** Takes the newest entries and puts them back into file order, below the headings of their sections. */
function recallNewest(entries: readonly MemoryEntry[], budget: number): RecalledLine[] {
  const lines = takeFitting(entries.toReversed(), budget).reverse();
  return [...Map.groupBy(lines, ({ section }) => section).values()].flatMap((section) => [
    ...section.filter(({ isHeading }) => isHeading),
    ...section.filter(({ isHeading }) => !isHeading),
  ]);
}

/** Takes entries, each section's heading ahead of its first one, up to the first line that does not fit. */
function takeFitting(entries: readonly MemoryEntry[], budget: number): RecalledLine[] {
  const lines: RecalledLine[] = [];
  const headings = new Set<string>();
  let room = budget;
  for (const entry of entries) {
    const { text, section } = entry;
    const wanted: RecalledLine[] = [];
    if (section !== undefined && !headings.has(section)) {
      headings.add(section);
      wanted.push({ text: `## ${section}`, section, isHeading: true });
    }
    if (!isSectionHeading(entry)) wanted.push({ text, section, isHeading: false });
    for (const line of wanted) {
      room -= line.text.length + 1;
      if (room < 0) return lines;
      lines.push(line);
    }
  }
  return lines;
}
