import type { ToolTable } from './ToolTable.ts';

/** The tools for metrics, traces, costs, secrets, on-call and dashboards. */
export const observabilityTools: ToolTable = {};
