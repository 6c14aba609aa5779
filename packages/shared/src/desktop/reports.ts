/*
 * Types the page's read requests for the dashboard and the agent run ledger, and names their
 * bridge members.
 */
import type { AgentRunFilter, AgentRunRecord, AgentRunSummary } from '../chat/agentRuns.ts';
import type { DashboardState } from '../observability/dashboard.ts';

export interface ReportRequests {
  'dashboard:state'(): DashboardState;
  'agentRunLedger:list'(filter?: AgentRunFilter): AgentRunRecord[];
  'agentRunLedger:summary'(filter?: { sinceDays?: number }): AgentRunSummary;
}

/**
 * Two groups, so a page finds them as separate members of the bridge; neither has a push, so newer
 * figures have to be asked for.
 */
export const REPORT_GROUPS = {
  dashboard: { state: 'dashboard:state' },
  agentRunLedger: { list: 'agentRunLedger:list', summary: 'agentRunLedger:summary' },
} as const;
