/*
 * Gives the model a read-only view of the agent run ledger: recent runs, token sums by model, or
 * one run with its usage events. The handler picks the view by action, and list is what remains
 * after the other two. The ledger does the filtering and summing; the functions below only turn
 * records into lines. Runs are formatted by the same function in the list and in the single view,
 * so both show the same fields.
 */
import {
  AGENT_RUN_STATUSES,
  type AgentRunRecord,
  type AgentRunUsageEvent,
} from '@tovrel/shared/chat/agentRuns.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { z } from 'zod';
import type { AgentRunLedger } from '../../../history/agentRunLedger.ts';
import { linesOr } from '../toolAnswers.ts';
import { isoTime, serviceTool } from './serviceTool.ts';

/**
 * Used by the handler and quoted in the schema, so the model is told the value that really
 * applies.
 */
const DEFAULT_LIMIT = 20;
/**
 * Cuts the input preview of a run, so that long prompts do not swell a list of up to 200 runs.
 */
const INPUT_CHARS = 160;

export const getRunLedgerSchema = z.object({
  action: z
    .enum(['list', 'summary', 'get'])
    .describe('list = recent runs; summary = token usage by model; get = one run with its usage events.'),
  runId: z.string().optional().describe('Needed for get: a run id from a list result.'),
  sessionId: z.string().optional().describe('list only: runs of one chat session.'),
  status: z.enum(AGENT_RUN_STATUSES).optional().describe('list only: runs of one status.'),
  limit: z.int().min(1).max(200).optional().describe(`Most runs for list (default ${DEFAULT_LIMIT}).`),
  sinceDays: z
    .number()
    .min(0)
    .max(365)
    .optional()
    .describe('summary only: count runs started within the last N days (default all time).'),
});

export const getRunLedger = serviceTool(
  'get_run_ledger',
  'agentRunLedger',
  getRunLedgerSchema,
  (ledger, args) => {
    // sessionId and status reach the list only, and sinceDays the summary only; given with another
    // action they are ignored without a message.
    const { action, runId, sessionId, status, limit = DEFAULT_LIMIT, sinceDays } = args;
    if (action === 'summary') return describeSummary(ledger, sinceDays);
    if (action === 'get') return describeRun(ledger, runId);
    const runs = ledger.listRuns({ limit, sessionId, status });
    if (runs.length === 0) return 'No agent runs recorded yet in the ledger.';
    return [`Agent run ledger — ${runs.length} most recent run(s):`, ...runs.map(fmtRun)].join('\n');
  },
);

function describeSummary(ledger: AgentRunLedger, sinceDays: number | undefined): string {
  // Compared with undefined because 0 is allowed and is still a bound: it sets the cutoff at the
  // present moment, not at all time.
  const isBounded = sinceDays !== undefined;
  // With sinceDays 7 the cutoff lies seven DAY_MS before now. Without a bound, sinceMs is left out
  // altogether.
  const sums = ledger.summarize(isBounded ? { sinceMs: Date.now() - sinceDays * DAY_MS } : {});
  return [
    `Agent run summary (${isBounded ? `last ${sinceDays} day(s)` : 'all time'}):`,
    `  runs: ${sums.totalRuns} total — ${sums.completedRuns} completed, ${sums.failedRuns} failed, ${sums.abortedRuns} aborted`,
    `  tokens: ${sums.promptTokens} prompt in / ${sums.completionTokens} completion out`,
    '  by model:',
    linesOr(
      sums.byModel,
      '  (no usage recorded)',
      ({ model, runs, promptTokens, completionTokens }) =>
        `  - ${model}: ${runs} run(s), ${promptTokens} in / ${completionTokens} out`,
    ),
  ].join('\n');
}

function describeRun(ledger: AgentRunLedger, runId: string | undefined): string {
  // Both an omitted and an empty id end here, with a hint on how to find one. An id that is not in
  // the ledger gets its own answer below.
  if (!runId) return "runId is required for action='get'. Use action='list' to find run ids.";
  const found = ledger.getRun(runId);
  if (!found) return `No run with id "${runId}" in the ledger.`;
  // A run without usage events is still shown, with a placeholder line in their place.
  const usage = linesOr(found.usage, '  (no usage events)', fmtUsage);
  return `Run ${runId}:\n${fmtRun(found.run)}\n  usage events:\n${usage}`;
}

/**
 * The parts are joined without a separator, so each optional part brings its own comma or line
 * break and leaves no trace when absent. A run without an end time shows no duration; one that
 * took 2,540 ms shows "2.5s".
 */
function fmtRun(run: AgentRunRecord): string {
  return [
    `- ${run.runId} [${run.status}] started=${isoTime(run.startedAt)}`,
    run.endedAt === undefined ? '' : `, ${((run.endedAt - run.startedAt) / 1000).toFixed(1)}s`,
    run.model ? `, model=${run.model}` : '',
    `, tokens=${run.promptTokens}in/${run.completionTokens}out over ${run.usageEvents} call(s)`,
    run.inputPreview ? `\n    input: ${run.inputPreview.slice(0, INPUT_CHARS)}` : '',
    run.error ? `\n    error: ${run.error}` : '',
  ].join('');
}

/**
 * A missing model prints as "?". The context part is dropped when totalTokens is missing or 0.
 */
function fmtUsage({
  at,
  model = '?',
  promptTokens,
  completionTokens,
  totalTokens,
}: AgentRunUsageEvent): string {
  const context = totalTokens ? ` (context=${totalTokens})` : '';
  return `  - ${isoTime(at)} model=${model} ${promptTokens} in / ${completionTokens} out${context}`;
}
