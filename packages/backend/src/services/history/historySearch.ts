import type { StoredChatMessage } from '@tovrel/shared/chat/chatSessions.ts';
import type {
  HistoryMatchSnippet,
  HistorySearchOptions,
  HistorySearchResult,
  HistorySessionHit,
} from '@tovrel/shared/chat/historySearch.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { TimeSlice } from '../../util/async/TimeSlice.ts';
import { singleLine } from '../../util/text/singleLine.ts';

/** Characters of context on each side of a hit. */
const SNIPPET_CONTEXT = 60;

const DEFAULT_SESSION_LIMIT = 20;
const DEFAULT_SNIPPET_LIMIT = 3;

/** A session whose messages lie in a list, or are read from the store while they are iterated. */
export interface SearchableSession {
  id: string;
  title: string;
  updatedAt: number;
  messages: Iterable<StoredChatMessage>;
}

/** Searches sessions that are in memory. `totalMatches` counts the hits in messages, not those in titles. */
export function searchChatHistory(
  sessions: readonly SearchableSession[],
  query: string,
  options: HistorySearchOptions = {},
): HistorySearchResult {
  const scans = sessions.map((session) => {
    const scan = new SessionScan(session, query.trim(), options);
    for (const message of session.messages) scan.add(message);
    return scan;
  });
  const totalMatches = scans.reduce((sum, scan) => sum + scan.messageHits, 0);
  return rankHits(query.trim(), scans, totalMatches, options);
}

/**
 * Searches a store, one session after the other, and gives way to other work whenever it has had its time: a large
 * history neither fills the memory nor holds up the event loop. `totalMatches` includes the hits in titles.
 */
export async function searchChatHistoryBounded(
  loadSummaries: () => readonly { id: string }[],
  loadSession: (sessionId: string) => SearchableSession | null | undefined,
  query: string,
  options: HistorySearchOptions = {},
): Promise<HistorySearchResult> {
  const wanted = query.trim();
  if (wanted === '') return rankHits('', [], 0, options);
  const slice = new TimeSlice();
  const scans: SessionScan[] = [];
  for (const { id } of loadSummaries()) {
    await slice.yieldIfUsedUp();
    const session = loadSession(id);
    // Deleted since the sessions were listed.
    if (!session) continue;
    const scan = new SessionScan(session, wanted, options);
    for (const message of session.messages) {
      scan.add(message);
      await slice.yieldIfUsedUp();
    }
    if (scan.hit.matchCount > 0) scans.push(scan);
  }
  const totalMatches = scans.reduce((sum, scan) => sum + scan.hit.matchCount, 0);
  return rankHits(wanted, scans, totalMatches, options);
}

/** Collects what one session has of the query, message by message. */
class SessionScan {
  readonly hit: HistorySessionHit;
  messageHits = 0;
  readonly #query: string;
  readonly #wholeWord: boolean;
  readonly #snippetLimit: number;

  constructor({ id, title, updatedAt }: SearchableSession, query: string, options: HistorySearchOptions) {
    this.#query = query;
    this.#wholeWord = options.wholeWord ?? false;
    this.#snippetLimit = options.snippetLimit ?? DEFAULT_SNIPPET_LIMIT;
    const titleHits = options.includeTitles === false ? [] : findMatches(title, query, this.#wholeWord);
    this.hit = { sessionId: id, sessionTitle: title, updatedAt, matchCount: titleHits.length, matches: [] };
  }

  add({ id, type, data }: StoredChatMessage): void {
    const text = extractMessageText(data);
    const found = findMatches(text, this.#query, this.#wholeWord);
    this.messageHits += found.length;
    this.hit.matchCount += found.length;
    const room = Math.max(0, this.#snippetLimit - this.hit.matches.length);
    const snippets = found.slice(0, room).map(
      ({ offset, length }): HistoryMatchSnippet => ({
        messageId: id ?? '',
        type: type ?? '',
        snippet: buildSnippet(text, offset, length),
        offset,
      }),
    );
    this.hit.matches.push(...snippets);
  }
}

function rankHits(
  query: string,
  scans: readonly SessionScan[],
  totalMatches: number,
  { sessionLimit = DEFAULT_SESSION_LIMIT }: HistorySearchOptions,
): HistorySearchResult {
  const hits = scans
    .map((scan) => scan.hit)
    .filter((hit) => hit.matchCount > 0)
    .sort((a, b) => b.matchCount - a.matchCount || b.updatedAt - a.updatedAt);
  const sessions = hits.slice(0, Math.max(0, sessionLimit));
  return {
    query,
    totalSessions: hits.length,
    totalMatches,
    sessions,
    truncated: hits.length > sessions.length,
  };
}

/** Where the query stands in the text, in any letter case; hits do not overlap. */
export function findMatches(
  text: string,
  query: string,
  wholeWord: boolean,
): { offset: number; length: number }[] {
  if (text === '' || query === '') return [];
  const [folded, wanted] = [foldCase(text), foldCase(query)];
  if (wholeWord) {
    const word = new RegExp(`\\b${RegExp.escape(wanted)}\\b`, 'g');
    return Array.from(folded.matchAll(word), ({ index, 0: { length } }) => ({ offset: index, length }));
  }
  const matches = [];
  for (let offset = folded.indexOf(wanted); offset !== -1; ) {
    matches.push({ offset, length: wanted.length });
    offset = folded.indexOf(wanted, offset + wanted.length);
  }
  return matches;
}

/** The text in lower case, with every character in its place: the one that would grow, the "İ", stays as it is. */
function foldCase(text: string): string {
  return text.includes('İ') ? text.replace(/[^İ]+/g, (part) => part.toLowerCase()) : text.toLowerCase();
}

/** A hit on one line, with some text around it. */
export function buildSnippet(text: string, offset: number, length: number): string {
  const start = Math.max(0, offset - SNIPPET_CONTEXT);
  const end = Math.min(text.length, offset + length + SNIPPET_CONTEXT);
  const excerpt = singleLine(text.slice(start, end));
  return `${start > 0 ? '…' : ''}${excerpt}${end < text.length ? '…' : ''}`;
}

/** What a stored record says; its tool calls, reasoning and other fields are not searched. */
export function extractMessageText(record: unknown): string {
  let body = record;
  // Older records wrap the message once more.
  for (let depth = 0; depth < 3 && isPlainObject(body) && isPlainObject(body.data); depth++) {
    if (!('content' in body.data) && !('data' in body.data)) break;
    body = body.data;
  }
  const content = isPlainObject(body) ? body.content : undefined;
  if (typeof content === 'string') return content;
  return Array.isArray(content) ? content.map(partText).join(' ') : '';
}

function partText(part: unknown): string {
  if (typeof part === 'string') return part;
  return isPlainObject(part) && typeof part.text === 'string' ? part.text : '';
}
