/*
 * Carries out one playbook step and leaves its result on the StepRun. runStep first asks whether
 * the step is to be left out, then hands it to the function for its kind. Commands go through
 * settle and validate of the StepRun, while templates, health checks and sub-playbooks end in
 * conclude, which stores the output, records an event and throws on failure. A caller must
 * therefore expect a rejection as well as a filled outcome. Values captured from a command go into
 * the variables of the target.
 */
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { describeFailure, withLastLines } from '../targets/RunFailure.ts';
import { outputTail, shownExit } from '../targets/timedCommand.ts';
import { failuresOf, type PlaybookRunRecord } from './runRecords.ts';
import type { StepRun } from './StepRun.ts';
import { findSubPlaybook, resolveHealthProbe, resolveTemplateWrite } from './stepCommands.ts';
import { captureVar } from './variables.ts';

/**
 * In seconds. It steps in for a missing value alone, so a delay of 0 retries at once.
 */
const DEFAULT_RETRY_DELAY_SECONDS = 30;
export const DEFAULT_HEALTH_STATUS = 200;
const DEFAULT_HEALTH_TIMEOUT_SECONDS = 60;
const DEFAULT_HEALTH_INTERVAL_SECONDS = 5;

/**
 * A run that failed still resolves, with `ok` false in its record; a rejection passes through the
 * step unchanged.
 */
type SubRunner = (playbook: Playbook) => Promise<PlaybookRunRecord>;

/** Does the work of a step of any kind, unless its condition or the state of the machine spares it. */
export async function runStep(current: StepRun, runSub: SubRunner): Promise<void> {
  const { step, target } = current;
  // A wait is not asked for its condition, but isDone can still end it early. For the other kinds
  // isDone is asked after the condition has let the step through.
  if (step.kind !== 'wait' && (await current.isSkipped())) return;
  if (await current.isDone()) return;
  switch (step.kind) {
    case 'wait':
      target.log(`wait ${step.waitSeconds ?? 0}s`);
      return target.tab.pause(step.waitSeconds);
    case 'template':
      return writeTemplate(current);
    case 'healthCheck':
      return checkHealth(current);
    case 'playbook':
      return runSubPlaybook(current, runSub);
    default:
      return runCommand(current);
  }
}

/**
 * Retries until the exit code is 0 or the attempts are used up. Just the last result is settled,
 * so the output of earlier attempts survives in the log lines as no more than a reason.
 */
async function runCommand(current: StepRun): Promise<void> {
  const { step, target, label } = current;
  const { playbook } = target.run;
  const command = current.buildCommand();
  target.log(`${label}/${playbook.steps.length}${current.nameNote}`);
  // The first try is not a retry, hence the 1. A retryAttempts of 2.7 gives 3 attempts, and -1
  // gives 1; the playbook's default counts where the step has no value of its own, and a 0 on the
  // step overrides it.
  const attempts = 1 + Math.max(0, Math.floor(step.retryAttempts ?? playbook.defaultStepRetryAttempts ?? 0));
  const delay = Math.max(0, step.retryDelaySeconds ?? DEFAULT_RETRY_DELAY_SECONDS);
  let result = await current.act(command);
  // The first attempt has already run. With 3 attempts the body runs for 1 and 2, which makes two
  // pauses, and none follows the final failure.
  for (let attempt = 1; attempt < attempts && result.exitCode !== 0; attempt++) {
    const reason = result.timedOut ? 'timeout' : `exit ${result.exitCode}`;
    target.log(`${label} attempt ${attempt}/${attempts} failed (${reason}) — retrying in ${delay}s`);
    await target.tab.pause(delay);
    result = await current.act(command);
  }
  current.settle(result, step.outputCapture === 'full' ? (output) => output : outputTail);
  // Works on the whole output, not on the tail that settle may keep, so a value printed early is
  // still found. It comes before the validation, and a failed command sets no variable.
  if (current.outcome.ok) capture(current, result.stdoutDelta);
  await current.validate();
}

function capture({ step, target }: StepRun, output: string): void {
  if (!step.captureVar) return;
  const { name, pattern, regex } = step.captureVar;
  const value = captureVar(output, pattern, regex);
  // Without a match the variable is left alone, so a value captured earlier under that name stays.
  if (value === undefined) return;
  target.variables.capture(name, value);
  target.log(`captured ${name}=${value}`);
}

async function writeTemplate(current: StepRun): Promise<void> {
  const { step, target } = current;
  // Comes before the log line and the command: a missing template or path throws here, with
  // nothing run on the target.
  const { command, path, bytes } = resolveTemplateWrite(step, target.run.deps.automationManager);
  target.log(`${current.label} (template → ${path})`);
  const result = await current.act(command);
  // This path does not go through settle, so the exit code is stored by hand, for failures too.
  current.outcome.exitCode = result.exitCode;
  if (result.exitCode === 0) return conclude(current, `# wrote ${bytes} bytes to ${path}`);
  const failure = result.timedOut ? 'template write timed out' : `exit code ${shownExit(result)}`;
  // hide gets the output before the tail is cut; the other way round, a value split by the cut
  // would reach it in part.
  conclude(current, outputTail(target.run.hide(result.stdoutDelta)), failure);
}

/**
 * Probes until the expected status comes or the time is up. The deadline is looked at before a
 * probe, not during one or in the pause, so a failure can be reported somewhat later than the
 * timeout. With the defaults of 60 and 5 seconds there are at most 12 probes; a timeout of 0
 * allows none and fails with HTTP 0.
 */
async function checkHealth(current: StepRun): Promise<void> {
  const { step, target } = current;
  const probe = resolveHealthProbe(step);
  const {
    healthExpectStatus: expected = DEFAULT_HEALTH_STATUS,
    healthTimeoutSeconds: timeout = DEFAULT_HEALTH_TIMEOUT_SECONDS,
    healthIntervalSeconds: interval = DEFAULT_HEALTH_INTERVAL_SECONDS,
  } = step;
  // Not the time of day: where that is set forward, a release that is only starting would be undone.
  const deadline = performance.now() + timeout * 1000;
  target.log(`${current.label} (healthCheck ${step.healthUrl})`);
  // Set before the first probe, so that it also holds when the check ends by throwing.
  current.hasActed = true;
  let status = 0;
  let isHealthy = false;
  while (!isHealthy && performance.now() < deadline) {
    const { stdoutDelta } = await target.tab.run(probe);
    // A server that an earlier step has left in the background may log the request before it.
    status = Number(stdoutDelta.trim().split(/\s/).at(-1)) || 0;
    // An output of "GET /" and then "200" on the next line gives 200. curl prints 000 when no
    // answer came, and that becomes 0, as does a last word that is no number.
    isHealthy = status === expected;
    if (!isHealthy) await target.tab.pause(interval);
  }
  conclude(
    current,
    `# healthCheck ${step.healthUrl} → HTTP ${status} (expected ${expected})`,
    !isHealthy && `healthCheck failed: HTTP ${status} != ${expected} after ${timeout}s`,
  );
}

async function runSubPlaybook(current: StepRun, runSub: SubRunner): Promise<void> {
  const { step, target } = current;
  const { automationManager, changeId } = target.run.deps;
  if (!step.playbookId) throw new Error('playbook step missing playbookId');
  const playbook = findSubPlaybook(step, automationManager);
  if (!playbook) throw new Error(`playbook step references missing playbook "${step.playbookId}"`);
  const title = `sub-playbook "${playbook.name}"`;
  // Checked before runSub is called, so a playbook that needs approval starts nothing without a
  // change id.
  if (playbook.requireApproval && !changeId) throw new Error(`${title} runs only under an approved change`);
  target.log(`${current.label} (${title})`);
  const { ok, targets } = await runSub(playbook);
  // Set once the run has come back, whether it succeeded or not; if runSub rejects, this line is
  // not reached.
  current.hasActed = true;
  const failures = failuresOf({ targets }).map(describeFailure).join('\n');
  const failed = targets.filter((outcome) => !outcome.ok).map((outcome) => outcome.target);
  conclude(
    current,
    withLastLines(`# ${title} ${ok ? 'ok' : 'FAILED'} on ${targets.length} target(s)`, failures),
    !ok && `${title} failed on: ${failed.join(', ')}`,
  );
}

/** The ledger learns what the step has done, and with a second event why that was a failure. */
function conclude(current: StepRun, output: string, failure: string | false = false): void {
  // Stored before the throw below, so that a failed step keeps its output.
  current.outcome.output = output;
  current.recordEvent('execute', !failure, output);
  if (failure) throw new Error(failure);
}
