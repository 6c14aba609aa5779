import type { ToolTable } from './ToolTable.ts';

/** The tools for session logs, the record of runs, lessons, incidents and approvals. */
export const operationsTools: ToolTable = {};
