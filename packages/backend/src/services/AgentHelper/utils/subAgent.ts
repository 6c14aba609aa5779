/*
 * Gives a list of tasks to child agents and gathers their answers into one summary. A spec of
 * unknown origin goes through validateSubAgentSpec first, because runSubAgents does not check
 * limits itself. The tasks then pass in batches through runWithTimeout, which turns errors and
 * lateness into ordinary results, so one failing child does not cost the others their answers.
 * renderSubAgentSummary finally makes a text of the counts and results.
 */
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

export const MAX_SUB_AGENT_TASKS = 20;
export const DEFAULT_SUB_AGENT_CONCURRENCY = 3;
const DEFAULT_TIMEOUT_MS = 300_000;
export const MIN_SUB_AGENT_TIMEOUT_MS = 1000;
/** What the summary shows of each answer, in characters. */
const MAX_ANSWER_LENGTH = 400;

export interface SubAgentTask {
  label: string;
  /** The whole instruction: the child sees nothing of its parent's conversation. */
  prompt: string;
}

export interface SubAgentSpec {
  tasks: readonly SubAgentTask[];
  /** Children at the same time. */
  maxConcurrent?: number;
  /** For each child. */
  timeoutMs?: number;
}

/**
 * A successful result carries output, a failed one carries error; timedOut is true only together
 * with ok being false.
 */
export interface SubAgentTaskResult {
  label: string;
  ok: boolean;
  output?: string;
  error?: string;
  durationMs: number;
  timedOut: boolean;
}

export interface SubAgentSummary {
  ok: boolean;
  total: number;
  succeeded: number;
  failed: number;
  results: SubAgentTaskResult[];
}

type SubAgentRunner = (task: SubAgentTask) => Promise<string>;

/** Checks what was asked for; the first rule that it breaks is the error. */
export function validateSubAgentSpec(spec: unknown): { ok: true } | { ok: false; error: string } {
  const error = findSpecError(spec);
  return error === undefined ? { ok: true } : { ok: false, error };
}

function findSpecError(spec: unknown): string | undefined {
  if (!isPlainObject(spec)) return 'spec must be an object';
  const { tasks, maxConcurrent, timeoutMs } = spec;
  if (!Array.isArray(tasks) || tasks.length === 0) return 'tasks must be a non-empty array';
  if (tasks.length > MAX_SUB_AGENT_TASKS) {
    return `too many tasks (${tasks.length}); max ${MAX_SUB_AGENT_TASKS} per fan-out`;
  }
  for (const [index, task] of tasks.entries()) {
    // Messages count tasks from one, so the entry at index 0 is reported as "task 1".
    const name = `task ${index + 1}`;
    if (!isPlainObject(task)) return `${name} must be an object`;
    if (typeof task.prompt !== 'string' || !task.prompt.trim()) return `${name} needs a non-empty prompt`;
    if (task.label !== undefined && typeof task.label !== 'string') return `${name} label must be a string`;
  }
  if (maxConcurrent !== undefined && !isAtLeast(maxConcurrent, 1)) return 'maxConcurrent must be >= 1';
  if (timeoutMs !== undefined && !isAtLeast(timeoutMs, MIN_SUB_AGENT_TIMEOUT_MS)) {
    return `timeoutMs must be >= ${MIN_SUB_AGENT_TIMEOUT_MS}`;
  }
  return undefined;
}

function isAtLeast(value: unknown, minimum: number): boolean {
  // NaN and Infinity are refused, but fractions pass: a maxConcurrent of 2.5 gives batches of two,
  // since slice cuts the fraction off.
  return typeof value === 'number' && Number.isFinite(value) && value >= minimum;
}

/** Runs the tasks batch by batch; the next batch starts when every child of the one before it has its result. */
export async function runSubAgents(spec: SubAgentSpec, run: SubAgentRunner): Promise<SubAgentSummary> {
  const { tasks, timeoutMs = DEFAULT_TIMEOUT_MS } = spec;
  // A batch size of 0 would give empty batches, and the loop below would not end.
  const batchSize = Math.max(1, spec.maxConcurrent ?? DEFAULT_SUB_AGENT_CONCURRENCY);
  const results: SubAgentTaskResult[] = [];
  // The number of results is also the index of the next task, which holds because runWithTimeout
  // gives one result per task and does not reject. Seven tasks with the default of three run as 3,
  // 3 and 1, and the results keep the order of the tasks.
  while (results.length < tasks.length) {
    const batch = tasks.slice(results.length, results.length + batchSize);
    results.push(...(await Promise.all(batch.map((task) => runWithTimeout(task, run, timeoutMs)))));
  }
  const succeeded = results.filter(({ ok }) => ok).length;
  const failed = results.length - succeeded;
  return { ok: failed === 0, total: results.length, succeeded, failed, results };
}

/** Never fails. A child that outlasts its time goes on, but nobody hears of it any more. */
export async function runWithTimeout(
  task: SubAgentTask,
  run: SubAgentRunner,
  timeoutMs: number,
): Promise<SubAgentTaskResult> {
  const { label } = task;
  const startedAt = performance.now();
  const durationMs = () => Math.round(performance.now() - startedAt);
  const limit = Promise.withResolvers<'timed out'>();
  const timer = setTimeout(limit.resolve, timeoutMs, 'timed out');
  try {
    // The output is wrapped in an object so that a child whose answer is the text 'timed out' is
    // not mistaken for a late one. The race also handles a rejection that comes after the limit,
    // so it does not surface as an unhandled one.
    const outcome = await Promise.race([run(task).then((output) => ({ output })), limit.promise]);
    if (outcome === 'timed out') {
      return { label, ok: false, error: outcome, durationMs: durationMs(), timedOut: true };
    }
    return { label, ok: true, output: outcome.output, durationMs: durationMs(), timedOut: false };
  } catch (error) {
    // The call of run stands inside the try, so an error it throws before giving a promise ends
    // here too.
    return { label, ok: false, error: messageOf(error), durationMs: durationMs(), timedOut: false };
  } finally {
    // A timer left running would keep the process alive for up to the whole limit after a quick
    // answer.
    clearTimeout(timer);
  }
}

export function renderSubAgentSummary({ total, succeeded, failed, results }: SubAgentSummary): string {
  const lines = [`Sub-agent fan-out: ${succeeded}/${total} succeeded.`, ''];
  for (const result of results) lines.push(`${markOf(result)} ${result.label}: ${describe(result)}`, '');
  if (failed > 0) lines.push(`${failed} task(s) failed — consider retrying those individually.`);
  return lines.join('\n');
}

function markOf({ ok, timedOut }: SubAgentTaskResult): string {
  if (ok) return '✓';
  return timedOut ? '⏱' : '✗';
}

function describe({ ok, output = '', error, timedOut, durationMs }: SubAgentTaskResult): string {
  // A longer answer is cut without a mark; the full text stays in the result's output.
  if (ok) return output.slice(0, MAX_ANSWER_LENGTH);
  // With the default limit a late child reads "timed out (after 300s)"; other failures show no
  // duration.
  const duration = timedOut ? ` (after ${Math.round(durationMs / 1000)}s)` : '';
  return (error || 'failed') + duration;
}
