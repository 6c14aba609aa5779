export type MentionKind = 'SKILL' | 'TAB' | 'FILE' | 'PASS_CHAT';

/** What stands between the marks of a mention; the second field is what follows its "##". */
export type MentionFields = readonly [first: string, second?: string];

const LINE_BREAK = /[\n\r\u2028\u2029]/;

/**
 * Finds the mentions of one kind, such as `[MENTION_FILE:#path##name#]`. Looks at each character a fixed number of times:
 * people paste whole logs, and a pattern that tries every end anew would hold up the process.
 */
export function findMentions(text: string, kind: MentionKind): MentionFields[] {
  const opening = `[MENTION_${kind}:#`;
  if (!text.includes(opening)) return [];
  const mentions: MentionFields[] = [];
  for (const line of text.split(LINE_BREAK)) {
    let start = line.indexOf(opening);
    while (start !== -1) {
      const mention = readMention(line, start + opening.length, kind);
      // What is missing behind this one is missing behind every later one on the line.
      if (!mention) break;
      mentions.push(mention.fields);
      start = line.indexOf(opening, mention.end);
    }
  }
  return mentions;
}

function readMention(
  line: string,
  start: number,
  kind: MentionKind,
): { fields: MentionFields; end: number } | undefined {
  const close = line.indexOf('#]', start + 1);
  if (close === -1) return undefined;
  const whole = { fields: [line.slice(start, close)] as const, end: close + 2 };
  if (kind === 'SKILL') return whole;

  // Only a tab must have its second field, so its title may hold what ends the others.
  const needsBoth = kind === 'TAB';
  const separator = line.slice(0, needsBoth ? undefined : close + 1).indexOf('##', start + 1);
  const secondStart = separator + 2 + (needsBoth ? countHashes(line, separator + 2) : 0);
  const end = separator === -1 ? -1 : line.indexOf('#]', secondStart + 1);
  if (end === -1) return needsBoth ? undefined : whole;
  return { fields: [line.slice(start, secondStart - 2), line.slice(secondStart, end)], end: end + 2 };
}

/** A title may end like a root prompt; no tab's id begins with such a sign. */
function countHashes(line: string, start: number): number {
  let end = start;
  while (line[end] === '#') end++;
  return end - start;
}
