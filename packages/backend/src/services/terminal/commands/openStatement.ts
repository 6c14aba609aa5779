/** psql: "db=# ", in a transaction "db=*# ", and "db-# " or "db(# " once a statement is begun. */
const PSQL = /\w(?:=|([-('"$*]))[*!]?[#>] $/;
/** The clients of MySQL and SQLite: "    -> ", "   ...> ". */
const INDENTED = /^ +[-'"`/*.(\w]*> $/;

const OPEN_STATEMENT =
  'Error: The client waits for the rest of this statement, such as its ";". Send that as the next command, or cancel the statement: Ctrl-C by write_stdin.';

/** What an answer adds where an SQL client has taken a line as the beginning of a longer statement, by its prompts. */
export function openStatementNote(typedAt: string, now: string): string | undefined {
  const isOpen = PSQL.test(typedAt) ? PSQL.exec(now)?.[1] : /> $/.test(typedAt) && INDENTED.test(now);
  return isOpen ? OPEN_STATEMENT : undefined;
}
