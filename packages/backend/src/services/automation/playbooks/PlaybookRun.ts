import { randomUUID } from 'node:crypto';
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { redactText } from '../../redaction/redactText.ts';
import { createSecretMasker } from '../../redaction/secretValues.ts';
import type { RunCatalogue } from '../catalogue/RunCatalogue.ts';
import { announcement, type Destination, resolveDestinations } from '../targets/destinations.ts';
import { describeFailure } from '../targets/RunFailure.ts';
import { type RunTab, type RunTabDeps, withRunTab } from '../targets/RunTab.ts';
import { type ConnectionSettings, findLostTargets } from '../targets/resolveTargets.ts';
import type { ChangeLedger } from './changeLedger.ts';
import { planGroups } from './planDag.ts';
import { failuresOf, type PlaybookRunRecord, type PlaybookTargetOutcome } from './runRecords.ts';
import { TargetVariables } from './TargetVariables.ts';
import { maskSecrets, resolveParams, secretValues, type Variables } from './variables.ts';

const log = logger('playbook');

export interface PlaybookRunnerDeps extends RunTabDeps {
  automationManager: RunCatalogue;
  getSettings(): ConnectionSettings;
  /** For the declared parameters; those that it lacks have their defaults. */
  paramValues?: Variables;
  onLog?: (line: string) => void;
  historyLimit?: number;
  /** With `changeId`, every step, check and rollback becomes an event of that change. */
  changeLedger?: Pick<ChangeLedger, 'recordStep'>;
  changeId?: string;
}

/** A run on one of its machines, while its tab is open. */
export interface TargetRun {
  run: PlaybookRun;
  destination: Destination;
  tab: RunTab;
  variables: TargetVariables;
  outcome: PlaybookTargetOutcome;
  log(event: string): void;
}

/** What a run holds and does around its steps: plan, scope, tabs, log lines, record and stamp. */
export class PlaybookRun {
  readonly deps: PlaybookRunnerDeps;
  readonly playbook: Playbook;
  readonly record: PlaybookRunRecord;
  /** The positions of the steps that run side by side, in their order. */
  readonly groups: readonly (readonly number[])[];
  /** Masks the run's secret parameters, and what looks like a secret, in a text that is kept. */
  readonly hide: (text: string) => string;
  readonly #params: Variables;
  readonly #secrets: string[];

  /** Fails for a parameter without a value and for steps that cannot be planned. */
  constructor(deps: PlaybookRunnerDeps, playbook: Playbook) {
    const params = resolveParams(playbook.params, deps.paramValues);
    this.groups = planGroups(playbook);
    this.deps = deps;
    this.playbook = playbook;
    this.#params = params;
    this.#secrets = secretValues(playbook.params, params);
    const mask = createSecretMasker(this.#secrets);
    this.hide = (text) => redactText(mask(text));
    this.record = {
      runId: `run-${randomUUID()}`,
      playbookId: playbook.id,
      playbookName: playbook.name,
      startedAt: new Date().toISOString(),
      ok: false,
      targets: [],
      ...(Object.keys(params).length > 0 && { params: maskSecrets(playbook.params, params) }),
    };
  }

  /** The machines of the playbook's scope; what it names and does not find stands in the record as failed. */
  resolveScope(): Destination[] {
    const localTab = { idPrefix: 'pb', title: `[playbook] ${this.playbook.name}` };
    const settings = this.deps.getSettings();
    for (const lost of findLostTargets(this.playbook, settings))
      this.record.targets.push({ ...lost, steps: [] });
    return resolveDestinations(this.playbook, settings, localTab);
  }

  log(rest: string): void {
    this.deps.onLog?.(this.hide(`[playbook] "${this.playbook.name}"${rest}`));
  }

  announce(destination: Destination): void {
    this.log(announcement(destination));
  }

  /** Runs the steps in a tab of their own; whatever fails stands in the outcome. */
  async visit(
    destination: Destination,
    runSteps: (target: TargetRun) => Promise<void>,
  ): Promise<PlaybookTargetOutcome> {
    const outcome: PlaybookTargetOutcome = { target: destination.name, ok: true, steps: [] };
    try {
      await withRunTab(this.deps, destination, this.#secrets, (tab) =>
        runSteps({
          run: this,
          destination,
          tab,
          variables: new TargetVariables(this.#params, tab.shell),
          outcome,
          log: (event) => this.log(` @ ${destination.name}: ${event}`),
        }),
      );
    } catch (error) {
      outcome.ok = false;
      outcome.error = this.hide(messageOf(error));
    }
    return outcome;
  }

  finish(): PlaybookRunRecord {
    const { record } = this;
    record.ok = record.targets.every(({ ok }) => ok);
    record.endedAt = new Date().toISOString();
    log.attempt('Stamping the playbook', undefined, () =>
      this.deps.automationManager.markPlaybookRun(
        record.playbookId,
        record.ok ? undefined : failuresOf(record).map(describeFailure).join('\n'),
      ),
    );
    return record;
  }
}
