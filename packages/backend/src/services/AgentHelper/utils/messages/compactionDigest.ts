/*
 * Builds a plain-text summary of a message history within a character limit. Messages become
 * entries with a heading and a clipped text; a selection then fills the budget by priority and
 * restores the original order. The header is written last because it reports how many entries were
 * chosen. Limits apply twice: per message by its kind, then over the whole digest.
 */
import type { ChatContent, ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { clipTextMiddle } from '../../../../util/text/clipText.ts';
import { TokenManager } from '../../TokenManager.ts';
import { isNormalUserRound } from './userRounds.ts';

const DEFAULT_MAX_CHARS = 50_000;
const MIN_MAX_CHARS = 2000;
/** Kept free for the header. */
const HEADER_CHARS = 900;
/** A clipped entry with less than this says nothing. */
const MIN_CLIPPED_ENTRY_CHARS = 200;
/** System messages among the first positions set the run up; later ones are notices. */
const OPENING_POSITIONS = 3;

const FIRST_REQUEST_CHARS = 3000;
const REQUEST_CHARS = 1200;
const CHARS_BY_KIND: ReadonlyMap<string, number> = new Map([
  ['system', 2200],
  ['tool', 850],
  ['ai', 520],
  ['human', 900],
]);
const OTHER_CHARS = 600;

export interface CompactionDigestInput {
  messages: readonly ChatMessage[];
  /** Messages of the whole history, for the header. */
  totalMessageCount: number;
  protectedTailMessageCount: number;
  maxChars?: number;
}

export interface CompactionDigest {
  digest: string;
  selectedEntryCount: number;
  omittedEntryCount: number;
}

interface DigestEntry {
  index: number;
  /**
   * Placed before the optional entries and clipped instead of dropped, as long as more than
   * MIN_CLIPPED_ENTRY_CHARS are left. It is a priority, not a guarantee.
   */
  required: boolean;
  text: string;
}

/**
 * Sums a history up without a model: how it was set up, the first request, and as much of the newest messages as fits,
 * each with its middle cut out.
 */
export function buildDeterministicCompactionDigest(input: CompactionDigestInput): CompactionDigest {
  const { messages, totalMessageCount, protectedTailMessageCount } = input;
  // A smaller wish is raised to 2000, so at least 1100 characters remain for entries once the
  // header's share is taken off.
  const maxChars = Math.max(MIN_MAX_CHARS, input.maxChars ?? DEFAULT_MAX_CHARS);
  const entries = buildDigestEntries(messages);
  const selected = selectEntries(entries, maxChars - HEADER_CHARS);
  const selectedEntryCount = selected.length;
  // Blank messages never became entries, so they count neither as selected nor as omitted.
  const omittedEntryCount = entries.length - selectedEntryCount;
  const header = [
    'Emergency deterministic compaction summary generated locally after model compaction failed.',
    `Original backend messages: ${totalMessageCount}.`,
    `Compacted prefix messages represented here: ${messages.length}.`,
    `Protected tail messages kept verbatim after this summary: ${protectedTailMessageCount}.`,
    `Selected digest entries: ${selectedEntryCount}; omitted digest entries: ${omittedEntryCount}.`,
    'This is a lossy, deterministic digest. Prefer the protected tail for recent exact context and use the exported history file when exact older details are needed.',
  ].join('\n');
  const digest = [header, ...selected.map(({ text }) => text)].join('\n\n');
  return { digest: clipTextMiddle(digest, maxChars), selectedEntryCount, omittedEntryCount };
}

function buildDigestEntries(messages: readonly ChatMessage[]): DigestEntry[] {
  // This is -1 when there is no request; no index equals it, and only early system messages are
  // then required.
  const firstRequest = messages.findIndex(isNormalUserRound);
  const entries: DigestEntry[] = [];
  for (const [index, message] of messages.entries()) {
    const text = extractDigestText(message.data.content);
    if (text === '') continue;
    const flags = [
      TokenManager.hasPruneLabel(message) && 'pruned',
      TokenManager.hasLastCompactionFlag(message) && 'last_compaction',
    ].filter(Boolean);
    const kind = [message.type || 'unknown', ...(flags.length > 0 ? [flags.join(',')] : [])].join(' ');
    const limit = index === firstRequest ? FIRST_REQUEST_CHARS : getEntryCharLimit(message);
    // The position comes from the message list, so skipped blank messages leave gaps in the
    // numbering. The limit covers the text alone, and the heading comes on top.
    entries.push({
      index,
      required: index === firstRequest || (message.type === 'system' && index < OPENING_POSITIONS),
      text: `[${index + 1}/${messages.length} ${kind}]\n${clipTextMiddle(text, limit)}`,
    });
  }
  return entries;
}

function getEntryCharLimit(message: ChatMessage): number {
  // Asked before the kind, since a request is also 'human' and would otherwise get 900 instead of
  // 1200.
  if (isNormalUserRound(message)) return REQUEST_CHARS;
  return CHARS_BY_KIND.get(message.type) ?? OTHER_CHARS;
}

function extractDigestText(content: ChatContent): string {
  return (typeof content === 'string' ? content : content.map(describePart).join('\n')).trim();
}

function describePart(part: unknown): string {
  if (!isPlainObject(part)) return String(part ?? '');
  if (typeof part.text === 'string') return part.text;
  // Parts without text, such as images, appear as JSON, and the entry's limit keeps long ones
  // short.
  return typeof part.content === 'string' ? part.content : JSON.stringify(part);
}

/** The entries that fit, in their order: the required ones first of all, then the newest. */
function selectEntries(entries: readonly DigestEntry[], budget: number): DigestEntry[] {
  const required = entries.filter((entry) => entry.required);
  // Filter returns a new array, so reversing it leaves the caller's entries in order.
  const optional = entries.filter((entry) => !entry.required).reverse();
  const selected: DigestEntry[] = [];
  let room = budget;
  for (const entry of [...required, ...optional]) {
    // The 2 pays for the blank line between entries. With 1100 free, a first entry of 100 leaves
    // 1000, and the next may have 998.
    const available = selected.length > 0 ? room - 2 : room;
    const fits = entry.text.length <= available;
    // An older entry may be shorter and still fit.
    if (!fits && (!entry.required || available <= MIN_CLIPPED_ENTRY_CHARS)) continue;
    // Only a required entry can be too long at this point; it is cut down to the room that is
    // left.
    const text = clipTextMiddle(entry.text, available);
    selected.push({ ...entry, text });
    room = available - text.length;
  }
  // Entries were picked by priority, so the index brings back the order of the conversation.
  return selected.sort((a, b) => a.index - b.index);
}
