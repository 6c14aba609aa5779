export interface HistorySearchOptions {
  /** Match whole words only; false by default. */
  wholeWord?: boolean;
  /** Count hits in session titles too; true by default. */
  includeTitles?: boolean;
  /** The most sessions returned; 20 by default. */
  sessionLimit?: number;
  /** The most snippets kept for a session; 3 by default. */
  snippetLimit?: number;
}

export interface HistoryMatchSnippet {
  messageId: string;
  type: string;
  snippet: string;
  /** Where the hit begins in the message text, in UTF-16 code units. */
  offset: number;
}

export interface HistorySessionHit {
  sessionId: string;
  sessionTitle: string;
  updatedAt: number;
  /** Hits in the messages and in the title. */
  matchCount: number;
  matches: HistoryMatchSnippet[];
}

export interface HistorySearchResult {
  query: string;
  /** How many sessions matched, also beyond the limit. */
  totalSessions: number;
  totalMatches: number;
  sessions: HistorySessionHit[];
  /** True when more sessions matched than were returned. */
  truncated: boolean;
}
