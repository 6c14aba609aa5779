import type { ToolTable } from './ToolTable.ts';

/** The tools for scripts, templates, playbooks, changes, schedules and triggers. */
export const automationTools: ToolTable = {};
