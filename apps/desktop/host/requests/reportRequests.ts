/*
 * Serves the dashboard state and the ledger of agent runs to a page.
 */
import type { Services } from '@tovrel/backend/runtimes/buildServices.ts';
import type { AgentRunLedger } from '@tovrel/backend/services/history/agentRunLedger.ts';
import type { ReportRequests } from '@tovrel/shared/desktop/reports.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';

/**
 * A summary takes its start from sinceDays: 7 means seven times DAY_MS before now, 0 means now,
 * and without a number no start is given.
 */
export function reportRequests(
  { observabilityRef }: Services,
  ledger: AgentRunLedger,
): RequestHandlers<keyof ReportRequests> {
  return {
    'dashboard:state'() {
      // Looked up at each request, because the reference may still be empty when the handlers are
      // built.
      if (!observabilityRef.current) throw new Error('Dashboard is not ready yet.');
      return observabilityRef.current.dashboard.state();
    },
    'agentRunLedger:list': (_page, filter) => ledger.listRuns(filter),
    'agentRunLedger:summary': (_page, { sinceDays } = {}) =>
      ledger.summarize({
        sinceMs: typeof sinceDays === 'number' ? Date.now() - sinceDays * DAY_MS : undefined,
      }),
  };
}
