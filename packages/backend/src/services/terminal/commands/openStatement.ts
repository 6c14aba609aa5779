/** psql: "db=# ", in a transaction "db=*# ", and "db-# " or "db(# " once a statement is begun. */
const PSQL = /\w(?:=|([-('"$*]))[*!]?[#>] $/;
/** The clients of MySQL and SQLite: "    -> ", "   ...> ", and of a newer SQLite "'  ...> " or "(x1...> ". */
const INDENTED = /^(?: +[-'"`/*.(\w]*|['"`\]/(]..\.{3})> $/;

/** What an answer adds where an SQL client has taken the command as the beginning of a longer statement. */
export const OPEN_STATEMENT =
  'Error: The client waits for the rest of this statement, such as its ";". Send that as the next command, or cancel the statement: Ctrl-C by write_stdin.';

/** Whether an SQL client waits for the rest of a statement, by the prompt where that began and the one that stands there now. */
export function isStatementOpen(typedAt: string, now: string): boolean {
  return PSQL.test(typedAt) ? PSQL.exec(now)?.[1] !== undefined : /> $/.test(typedAt) && INDENTED.test(now);
}
