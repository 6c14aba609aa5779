import type { SqliteDatabase, SqliteStatement } from '../../util/disk/openSqliteDatabase.ts';

/** Runs a one-id DELETE for each distinct id, all in one transaction; blank ids name nothing. */
export function deleteRows(
  database: SqliteDatabase,
  deleteRow: SqliteStatement<never>,
  ids: readonly string[],
): void {
  const named = new Set(ids.filter((id) => id.trim() !== ''));
  if (named.size === 0) return;
  database.transaction(() => {
    for (const id of named) deleteRow.run(id);
  });
}
