import { z } from 'zod';
import type { LogMatch } from '../../../recording/SessionLogService.ts';
import { serviceTool } from './serviceTool.ts';

/** How much of each end of a long log is shown. */
const END_CHARS = 4000;
const CUT_OFF_NOTE =
  '\nThe search was cut off by its time limit, so there may be more matches. Use a simpler pattern or fewer sessions.';

export const listSessionLogsSchema = z.object({});

export const listSessionLogs = serviceTool(
  'list_session_logs',
  'sessionLogger',
  listSessionLogsSchema,
  (logs) => {
    const records = logs.list();
    if (records.length === 0) {
      return 'No recorded sessions yet. Sessions are recorded when sessionLogging is enabled and you open a terminal tab.';
    }
    const lines = records.map(({ title, sessionId, type, startedAt, endedAt, bytes }) => {
      const ended = endedAt ? `, ended=${endedAt}` : '';
      return `- ${title} (sessionId=${sessionId}, type=${type}, started=${startedAt}${ended}, ${bytes} bytes)`;
    });
    return [`Recorded sessions (${records.length}):`, ...lines].join('\n');
  },
);

export const readSessionLogSchema = z.object({
  sessionId: z.string().min(1).describe('The session id from list_session_logs.'),
});

export const readSessionLog = serviceTool(
  'read_session_log',
  'sessionLogger',
  readSessionLogSchema,
  async (logs, { sessionId }) => {
    const { head, tail, length } = await logs.readEnds(sessionId, END_CHARS);
    if (length === 0)
      return `No recorded log for sessionId="${sessionId}". Use list_session_logs to see valid ids.`;
    const omitted = length - head.length - tail.length;
    const text = omitted > 0 ? `${head}\n…[truncated ${omitted} chars]…\n${tail}` : head + tail;
    return `Session log for "${sessionId}" (${length} bytes):\n<session_log>\n${text}\n</session_log>`;
  },
);

export const searchSessionLogsSchema = z.object({
  query: z.string().min(1).describe('Text or regular expression to search for.'),
  sessionId: z.string().optional().describe('Restrict the search to one session.'),
  host: z.string().optional().describe('Restrict to sessions whose title or host contains this substring.'),
  since: z.string().optional().describe('Only sessions started at or after this time (ISO date).'),
  until: z.string().optional().describe('Only sessions started at or before this time (ISO date).'),
  regex: z
    .boolean()
    .optional()
    .describe('Treat query as a regular expression (default false: literal substring).'),
  caseSensitive: z.boolean().optional().describe('Case-sensitive matching (default false).'),
  maxMatches: z.int().min(1).max(500).optional().describe('Most matching lines returned (default 50).'),
  contextLines: z
    .int()
    .min(0)
    .max(20)
    .optional()
    .describe('Lines of context before and after each match (default 0).'),
});

export const searchSessionLogs = serviceTool(
  'search_session_logs',
  'sessionLogger',
  searchSessionLogsSchema,
  async (logs, { query, ...options }, { signal }) => {
    const { matches, totalMatches, sessionsSearched, isCutOff } = await logs.search(query, {
      ...options,
      signal,
    });
    signal?.throwIfAborted();
    const heading =
      totalMatches === 0
        ? `No matches for "${query}" across ${sessionsSearched} recorded session(s).`
        : `Found ${totalMatches} match(es) for "${query}" across ${sessionsSearched} session(s):`;
    return [heading, ...matches.flatMap(matchLines)].join('\n') + (isCutOff ? CUT_OFF_NOTE : '');
  },
);

function matchLines({
  title,
  sessionId,
  startedAt,
  line,
  text,
  contextBefore,
  contextAfter,
}: LogMatch): string[] {
  const indent = (context: string) => `    ${context}`;
  return [
    `- [${title} · ${sessionId} · ${startedAt} · line ${line}]`,
    ...contextBefore.map(indent),
    `  > ${text}`,
    ...contextAfter.map(indent),
  ];
}
