/*
 * Carries one step through its life on one target and writes how it went into an outcome record.
 * The work handed to perform is expected to use the other methods in order: condition, desired
 * state, command, act, settle, validate. Whatever throws on that way becomes the step's failure,
 * and perform then passes it on to the target. The tab and the variables belong to the target and
 * are shared with its other steps. A rollback comes later and is decided from what the step left
 * behind, namely hasActed and the outcome.
 */
import type { FailurePolicy, PlaybookStep, StepKind } from '@tovrel/shared/automation/automation.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { present } from '../../../util/present.ts';
import { withLastLines } from '../targets/RunFailure.ts';
import { outputTail, shownExit, type TimedCommandResult } from '../targets/timedCommand.ts';
import type { ChangeStepPhase } from './changeLedger.ts';
import { checkDesiredState, evaluateWhen, matchExpectation } from './conditions.ts';
import type { TargetRun } from './PlaybookRun.ts';
import type { PlaybookStepOutcome } from './runRecords.ts';
import {
  resolvePlaybookStepCommand,
  resolveRollbackCommand,
  resolveValidationCommand,
} from './stepCommands.ts';

const log = logger('playbook');

/** The kinds whose work an unwind takes back only where they have failed. */
const KEPT_WHEN_DONE: readonly StepKind[] = ['template', 'healthCheck', 'playbook'];

/** One step on one target, from its condition to its rollback. */
export class StepRun {
  readonly target: TargetRun;
  readonly step: PlaybookStep;
  readonly outcome: PlaybookStepOutcome;
  /** Whether it has sent its machine anything that a rollback could undo. */
  hasActed = false;

  constructor(target: TargetRun, stepIndex: number) {
    this.target = target;
    this.step = target.run.playbook.steps[stepIndex]!;
    const { id: stepId, name, kind } = this.step;
    this.outcome = present({ stepId, stepIndex, name, kind, ok: true });
    // The target holds this same object, so later changes to the outcome show up there, and a step
    // that throws early is listed all the same.
    target.outcome.steps.push(this.outcome);
  }

  /** "step" and its number. */
  get label(): string {
    return `step ${this.outcome.stepIndex + 1}`;
  }

  /** Its name in parentheses behind a blank, if it has one. */
  get nameNote(): string {
    return this.step.name ? ` (${this.step.name})` : '';
  }

  get policy(): FailurePolicy {
    // The step's own policy goes before the playbook's, and anything but "continue" counts as
    // "stop", including no policy at all.
    return (this.step.onError || this.target.run.playbook.onError) === 'continue' ? 'continue' : 'stop';
  }

  get timeoutSeconds(): number | undefined {
    // A step's 0 counts as given; the playbook's default steps in just for null or undefined.
    return this.step.timeoutSeconds ?? this.target.run.playbook.defaultStepTimeoutSeconds;
  }

  /** Does the step's work; what that throws fails the step. */
  async perform(work: (step: StepRun) => Promise<void>): Promise<void> {
    try {
      await work(this);
    } catch (error) {
      // The failure is set before the event is entered, because the event takes its text from the
      // outcome, where it has been masked.
      this.#fail(messageOf(error));
      this.recordEvent('execute', false, this.outcome.error);
    }
    // This is lowered and never raised here, so a later step that succeeds does not clear an
    // earlier failure of the target.
    if (!this.outcome.ok) this.target.outcome.ok = false;
  }

  /** Whether its `when` keeps it from running; fails for a check that never answered. */
  async isSkipped(): Promise<boolean> {
    const reason = await this.#findSkipReason();
    if (!reason) return false;
    this.outcome.skipped = reason;
    this.outcome.output = `# skipped (${reason})`;
    this.target.log(`${this.label} skipped (${reason})`);
    return true;
  }

  async #findSkipReason(): Promise<string | false> {
    const { when } = this.step;
    if (!when?.trim()) return false;
    const evaluation = evaluateWhen(when, this.target.variables.values);
    // An expression that holds gives false, meaning no reason to skip; one that does not hold
    // gives its own text as the reason.
    if (evaluation.mode === 'expression') return !evaluation.result && `when: ${when}`;
    const { exitCode } = await this.#check(evaluation.command, 'when-check');
    // A check that ends with 3 skips the step as "when-check exit 3", and one that ends with 0
    // lets it run.
    return exitCode !== 0 && `when-check exit ${exitCode}`;
  }

  async #check(command: string, title: string): Promise<TimedCommandResult> {
    const result = await this.target.tab.run(this.target.variables.fill(command));
    // A negative code means that there was no answer. Without this throw, a lost connection during
    // a when-check would pass for a condition that is not met, and the step would be skipped
    // quietly instead of failing.
    if (result.exitCode < 0) throw new Error(`${title} never answered (exit code ${shownExit(result)})`);
    return result;
  }

  /** Whether its work was done before it came. */
  async isDone(): Promise<boolean> {
    // The exit code is handed on as it is, negative ones included, for checkDesiredState to judge.
    // These commands do not set hasActed, so a step found done has nothing to roll back.
    const isDone = await checkDesiredState(this.step, async (command) => {
      const { stdoutDelta, exitCode } = await this.target.tab.run(this.target.variables.fill(command));
      return { stdout: stdoutDelta, exitCode };
    });
    if (!isDone) return false;
    this.outcome.skipped = 'already in desired state';
    this.outcome.output = '[skipped: already in desired state]';
    this.target.log(`${this.label} (${this.step.name || this.step.id}) skipped — desired state already met`);
    return true;
  }

  /** Its command as the shell receives it. */
  buildCommand(): string {
    const { variables, run } = this.target;
    const command = resolvePlaybookStepCommand(this.step, run.deps.automationManager) ?? '';
    // The prefix is built apart from the command because its values are quoted as shell words,
    // while parameters enter the command as written.
    return variables.envPrefix(this.step.env) + variables.fill(command);
  }

  /** Runs what changes the machine, within the step's time. */
  act(command: string): Promise<TimedCommandResult> {
    // Set before the command is sent, so one that throws or times out halfway still counts as
    // having acted and can be rolled back.
    this.hasActed = true;
    return this.target.tab.run(command, this.timeoutSeconds);
  }

  /** Takes over how its command has ended. */
  settle(result: TimedCommandResult, keep = outputTail): void {
    const { exitCode, stdoutDelta, timedOut } = result;
    const { outcome } = this;
    outcome.exitCode = exitCode;
    // Masking comes before shortening: a cut through the middle of a secret could leave a piece
    // that the mask no longer recognizes.
    outcome.output = keep(this.target.run.hide(stdoutDelta));
    if (exitCode !== 0)
      this.#fail(timedOut ? `timed out after ${this.timeoutSeconds}s` : `exit code ${shownExit(result)}`);
    const { error, output } = outcome;
    this.recordEvent('execute', outcome.ok, error === undefined ? output : withLastLines(error, output));
  }

  /** Runs its check, when it has one and has succeeded so far. */
  async validate(): Promise<void> {
    const { validate } = this.step;
    if (!validate || !this.outcome.ok) return;
    const { run } = this.target;
    try {
      // The check's exit code does not matter unless it is negative: a search that ends with 1 is
      // still judged by its output. The step's time limit is not passed on to it.
      const { stdoutDelta } = await this.#check(
        resolveValidationCommand(validate, run.deps.automationManager),
        'the check',
      );
      if (matchExpectation(stdoutDelta, validate.expect, validate.expectMode)) {
        this.outcome.validation = { ok: true };
        this.recordEvent('validate', true);
        return;
      }
      const expectation = `${validate.expectMode || 'substring'} "${validate.expect}"`;
      const output = outputTail(run.hide(stdoutDelta));
      this.outcome.validation = { ok: false, error: 'validation pattern not found in output', output };
      this.recordEvent('validate', false, withLastLines(`expect ${expectation}`, output));
      this.#fail(`validation failed: expected ${expectation} in check output`);
    } catch (error) {
      this.outcome.validation = { ok: false, error: messageOf(error) };
      this.recordEvent('validate', false, messageOf(error));
      this.#fail(`validation error: ${messageOf(error)}`);
    }
  }

  /**
   * A template step that succeeded keeps its work during an unwind, while one that failed after
   * acting is undone. A command step with a rollback is undone in both cases.
   */
  get canRollBack(): boolean {
    const isKept = this.outcome.ok && KEPT_WHEN_DONE.includes(this.step.kind);
    return this.hasActed && this.step.rollback !== undefined && !isKept;
  }

  /** Runs its rollback as written, without variables; a failure stands in the outcomes and stops nothing. */
  async rollBack(): Promise<void> {
    const { run, tab, outcome: target } = this.target;
    const { outcome } = this;
    let output: string | undefined;
    try {
      // Needs canRollBack to have been true, since the rollback is taken for granted here.
      const result = await tab.run(resolveRollbackCommand(this.step.rollback!, run.deps.automationManager));
      output = outputTail(run.hide(result.stdoutDelta));
      if (result.exitCode !== 0) outcome.rollbackError = `rollback exit code ${shownExit(result)}`;
    } catch (error) {
      outcome.rollbackError = messageOf(error);
    }
    const { rollbackError } = outcome;
    const ok = rollbackError === undefined;
    // The output is kept in the outcome just for a failed rollback; that of a good one goes to the
    // event alone.
    if (!ok) outcome.rollbackOutput = output;
    outcome.rolledBack = true;
    target.rolledBack = true;
    // One failed rollback marks the target for good: results of true, false, true leave it at
    // true, false, false.
    target.rollbackOk = ok && target.rollbackOk !== false;
    this.recordEvent('rollback', ok, ok ? output : withLastLines(rollbackError, output));
  }

  /** Enters an event under the run's change, when it has one. */
  recordEvent(phase: ChangeStepPhase, ok: boolean, detail?: string): void {
    const { changeLedger, changeId } = this.target.run.deps;
    // A run without a ledger or without a change id records nothing and goes on.
    if (!changeLedger || !changeId) return;
    const { stepIndex, name: stepName, kind } = this.outcome;
    const { target } = this.target.outcome;
    log.attempt('Recording a step', undefined, () =>
      changeLedger.recordStep({ changeId, target, stepIndex, stepName, kind, phase, ok, detail }),
    );
  }

  /**
   * Lowers the step alone. The target follows in perform once the work has returned, so a failure
   * set outside perform would not reach it.
   */
  #fail(error: string): void {
    this.outcome.ok = false;
    this.outcome.error = this.target.run.hide(error);
  }
}
