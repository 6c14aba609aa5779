export interface MemoryEntry {
  /** The trimmed line. */
  text: string;
  /** The line's search tokens, with repeats. */
  tokens: string[];
  /** The entry's number in the file, from 0. */
  position: number;
  /** The title of the nearest level-2 heading above, or of the entry itself when it is one. */
  section?: string;
}

export interface MemoryHit {
  text: string;
  score: number;
}

const TOKEN = /[a-z0-9_./-]{3,}/g;

const STOP_WORDS: ReadonlySet<string> = new Set(
  'the and for with this that from are was were has have not now via into all out use using'.split(' '),
);

const SECTION_HEADING = /^##\s+(.+)$/;

/** A heading or a bullet is an entry at any length; plain text must be long enough to say something. */
const MARKED_LINE = /^(#{1,6}|[-*])\s/;
const MIN_PLAIN_LENGTH = 25;

export function isSectionHeading(entry: MemoryEntry): boolean {
  return SECTION_HEADING.test(entry.text);
}

/** The lines of the memory file that carry knowledge. */
export function parseMemoryEntries(memory: string): MemoryEntry[] {
  const entries: MemoryEntry[] = [];
  let section: string | undefined;
  for (const line of memory.split('\n')) {
    const text = line.trim();
    if (text === '' || text === '# Memory' || text.startsWith('- Add durable cross-session notes')) continue;
    section = SECTION_HEADING.exec(text)?.[1] ?? section;
    if (!MARKED_LINE.test(text) && text.length < MIN_PLAIN_LENGTH) continue;
    const entry = { text, tokens: tokenize(text), position: entries.length };
    entries.push(section === undefined ? entry : { ...entry, section });
  }
  return entries;
}

/** The entries that share words with the query, best first; of two equal matches the newer one counts more. */
export function searchMemory(memory: string, query: string, limit = 10): MemoryHit[] {
  const wanted = new Set(tokenize(query));
  if (wanted.size === 0) return [];
  const entries = parseMemoryEntries(memory);
  return entries
    .map(({ text, tokens, position }) => {
      const overlap = tokens.filter((token) => wanted.has(token)).length;
      return { text, score: overlap * (0.6 + (0.4 * position) / entries.length) };
    })
    .filter((hit) => hit.score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, Math.max(0, limit));
}

function tokenize(text: string): string[] {
  return (text.toLowerCase().match(TOKEN) ?? []).filter((token) => !STOP_WORDS.has(token));
}
