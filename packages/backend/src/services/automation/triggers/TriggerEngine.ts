import type {
  AutomationTrigger,
  ThresholdOperator,
  TriggerFireRecord,
  TriggerKind,
} from '@tovrel/shared/automation/automation.ts';
import { isDue } from '@tovrel/shared/automation/cron.ts';
import { MINUTE_MS } from '@tovrel/shared/util/durations.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { present } from '../../../util/present.ts';
import { shortId } from '../../../util/shortId.ts';
import { compileUserPatternSet } from '../../../util/text/userPatterns.ts';
import { nameKey } from '../catalogue/names.ts';

const log = logger('trigger');

const DEFAULT_COOLDOWN_S = 300;
const MAX_CONCURRENT_DEFAULT = 3;
const HISTORY_LIMIT_DEFAULT = 200;

/** Each answers the outcome of the fire as a text. */
export interface TriggerActions {
  /** Tells of each tab that the run opens, before the tab can print. */
  runPlaybook(playbookId: string, reason: string, onTab: (tabId: string) => void): Promise<string>;
  proposeChange(playbookId: string, reason: string): Promise<string>;
}

export interface TriggerEngineOptions extends TriggerActions {
  onLog?: (line: string) => void;
  /** Told of every fire as its action starts: a host that dies of the action would else forget the cooldown. */
  onFired?: () => void;
  historyLimit?: number;
  /** How many actions may be under way, over all triggers. */
  maxConcurrent?: number;
  now?: () => Date | number;
}

/** Matches events against the triggers and starts their actions; it never waits for one. */
export class TriggerEngine {
  readonly #options: TriggerEngineOptions;
  #triggers = new Map<string, AutomationTrigger>();
  #fires: TriggerFireRecord[] = [];
  /** The fires whose actions are under way. */
  readonly #inFlight = new Set<TriggerFireRecord>();
  /** The triggers whose fires have led to a run, by the ids of its tabs. */
  readonly #causes = new Map<string, readonly string[]>();
  /** The triggers that could not fire for want of a slot, until they do: a storm is told of once. */
  readonly #leftOut = new Set<string>();
  #patternTriggers: AutomationTrigger[] = [];
  /** Every write of the catalogue causes a reload, and most leave the patterns as they are. */
  #patterns = { signature: '[]', find: (_text: string): number[] => [] };

  constructor(options: TriggerEngineOptions) {
    this.#options = options;
  }

  list(): AutomationTrigger[] {
    return [...this.#triggers.values()];
  }

  get(idOrName: string): AutomationTrigger | undefined {
    return (
      this.#triggers.get(idOrName) ?? this.list().find(({ name }) => nameKey(name) === nameKey(idOrName))
    );
  }

  upsert(input: Omit<AutomationTrigger, 'id'> & { id?: string }): AutomationTrigger {
    const known = input.id ? this.#triggers.get(input.id) : this.get(input.name);
    const trigger = known
      ? { ...known, ...input, id: known.id, createdAt: known.createdAt, lastFiredAt: lastFire(known, input) }
      : { ...input, id: input.id || shortId('trg'), createdAt: this.#now(), fireCount: 0 };
    this.#triggers.set(trigger.id, trigger);
    this.#compilePatterns();
    return trigger;
  }

  remove(idOrName: string): boolean {
    const trigger = this.get(idOrName);
    if (!trigger) return false;
    this.#triggers.delete(trigger.id);
    this.#compilePatterns();
    return true;
  }

  setEnabled(idOrName: string, enabled: boolean): boolean {
    const trigger = this.get(idOrName);
    if (trigger) this.upsert({ ...trigger, enabled });
    return trigger !== undefined;
  }

  /** Replaces all triggers; cooldowns and counts go on. */
  reloadFrom(stored: readonly AutomationTrigger[]): void {
    const before = this.#triggers;
    this.#triggers = new Map(
      stored.map((trigger) => {
        const known = before.get(trigger.id);
        const fireCount = Math.max(trigger.fireCount ?? 0, known?.fireCount ?? 0);
        return [trigger.id, { ...trigger, fireCount, lastFiredAt: lastFire(known, trigger) }];
      }),
    );
    this.#compilePatterns();
  }

  /** Newest first. */
  listFires(): readonly TriggerFireRecord[] {
    return this.#fires;
  }

  /**
   * Each chunk is matched by itself: a text that is split between two is not seen. No trigger fires on what its own fires
   * have led to: two whose playbooks print what the other looks for would never rest.
   */
  handleTerminalData(host: string, chunk: string): void {
    if (this.#patternTriggers.length === 0) return;
    const causes = this.#causes.get(host);
    for (const trigger of this.#patterns.find(chunk).map((position) => this.#patternTriggers[position]!)) {
      if (!inScope(trigger, host) || causes?.includes(trigger.id)) continue;
      this.#fire(trigger, `pattern "${trigger.match}" seen in ${host} output`, causes);
    }
  }

  handleMonitorSnapshot(host: string, point: Readonly<Record<string, unknown>>): void {
    for (const trigger of this.#enabled('threshold')) {
      const { metric, op, value } = trigger;
      if (!metric || !op || value === undefined || !inScope(trigger, host)) continue;
      const actual = readMetric(point[metric]);
      if (!Number.isFinite(actual) || !this.compare(actual, op, value)) continue;
      this.#fire(trigger, `${metric} ${op} ${value} (actual ${actual}) on ${host}`);
    }
  }

  compare(actual: number, op: ThresholdOperator, value: number): boolean {
    const holds = {
      gt: actual > value,
      gte: actual >= value,
      lt: actual < value,
      lte: actual <= value,
      eq: actual === value,
    };
    return holds[op] === true;
  }

  /** Answers the ids of the triggers that are due, whether their cooldown lets them fire or not. */
  fire_schedule(minute: Date): string[] {
    const due = this.#enabled('schedule').filter((trigger) => isDue(trigger, minute));
    for (const trigger of due) this.#fire(trigger, `schedule "${trigger.cron}" at ${minute.toISOString()}`);
    return due.map(({ id }) => id);
  }

  /** Fires the webhook trigger with exactly this id or name; without one, all of them. */
  fire_webhook(idOrName?: string, reason = 'webhook'): string[] {
    const named = this.#enabled('webhook').filter(
      ({ id, name }) => !idOrName || id === idOrName || name === idOrName,
    );
    for (const trigger of named) this.#fire(trigger, reason);
    return named.map(({ id }) => id);
  }

  #enabled(kind: TriggerKind): AutomationTrigger[] {
    return this.list().filter((trigger) => trigger.enabled === true && trigger.kind === kind);
  }

  #compilePatterns(): void {
    this.#patternTriggers = this.#enabled('pattern').filter(({ match }) => match);
    const sought = this.#patternTriggers.map(({ match = '', matchMode }) => ({
      text: match,
      isRegex: matchMode === 'regex',
    }));
    const signature = JSON.stringify(sought);
    if (signature !== this.#patterns.signature)
      this.#patterns = { signature, find: compileUserPatternSet(sought) };
  }

  /** Cooldown and slot are taken before the action starts, so that the next match in the same turn sees them. */
  #fire(trigger: AutomationTrigger, reason: string, causes: readonly string[] = []): void {
    const { maxConcurrent = MAX_CONCURRENT_DEFAULT, historyLimit = HISTORY_LIMIT_DEFAULT } = this.#options;
    const { id, name, kind, action, playbookId } = trigger;
    const at = this.#now();
    if (isInCooldown(trigger, at)) {
      this.#log(name, 'matched but is in cooldown — skipped');
      return;
    }
    if (this.#inFlight.size >= maxConcurrent) {
      this.#log(name, `matched but concurrency cap (${maxConcurrent}) reached — skipped`);
      if (!this.#leftOut.has(id))
        log.warn(`"${name}" matched, but does not fire while ${maxConcurrent} others act: ${reason}`);
      this.#leftOut.add(id);
      return;
    }
    this.#leftOut.delete(id);
    trigger.lastFiredAt = at;
    trigger.fireCount = (trigger.fireCount ?? 0) + 1;
    const record = present({
      id: shortId('fire'),
      triggerId: id,
      triggerName: name,
      at,
      kind,
      reason,
      action,
      playbookId,
    });
    this.#fires = [record, ...this.#fires].slice(0, historyLimit);
    this.#inFlight.add(record);
    this.#options.onFired?.();
    log.inBackground('A fire', this.#act(record, [...causes, id]));
  }

  async #act(record: TriggerFireRecord, causes: readonly string[]): Promise<void> {
    const { triggerName, action, playbookId, reason } = record;
    const { proposeChange, runPlaybook } = this.#options;
    const tabIds: string[] = [];
    const onTab = (tabId: string) => {
      tabIds.push(tabId);
      this.#causes.set(tabId, causes);
    };
    try {
      record.outcome = await (action === 'propose-change'
        ? proposeChange(playbookId, reason)
        : runPlaybook(playbookId, reason, onTab));
      this.#log(triggerName, `fired (${reason}) -> ${record.outcome}`);
    } catch (error) {
      record.outcome = `error: ${messageOf(error)}`;
      this.#log(triggerName, `failed: ${record.outcome}`);
      log.warn(`"${triggerName}" fired (${reason}) and failed: ${messageOf(error)}`);
    } finally {
      this.#inFlight.delete(record);
      for (const tabId of tabIds) this.#causes.delete(tabId);
    }
  }

  #log(name: string, event: string): void {
    log.attempt('The log sink', undefined, () => this.#options.onLog?.(`[trigger] "${name}" ${event}`));
  }

  #now(): number {
    return Number(this.#options.now?.() ?? Date.now());
  }
}

/** Whether events of the host, which is the id of a tab, count for the trigger. */
export function inScope({ scopeHosts }: AutomationTrigger, host: string): boolean {
  return !scopeHosts?.length || scopeHosts.some((entry) => nameKey(entry) === nameKey(host));
}

type Fired = Pick<AutomationTrigger, 'lastFiredAt'>;

function isInCooldown(trigger: AutomationTrigger, now: number): boolean {
  const { kind, lastFiredAt, cooldownSeconds = DEFAULT_COOLDOWN_S } = trigger;
  if (!lastFiredAt) return false;
  // A schedule fires some moments into its minute: by the exact time, one as long as its cooldown would miss runs.
  const read = (time: number) => (kind === 'schedule' ? time - (time % MINUTE_MS) : time);
  // A last fire that lies far in the future was stamped by a clock that has been set right since.
  return Math.abs(read(now) - read(lastFiredAt)) < cooldownSeconds * 1000;
}

/** This engine knows its own last fire best: a stored one that seems later was stamped by a clock that was ahead. */
function lastFire(known: Fired | undefined, stored: Fired): number | undefined {
  return known?.lastFiredAt ?? stored.lastFiredAt;
}

function readMetric(entry: unknown): number {
  return typeof entry === 'number' || (typeof entry === 'string' && entry.trim())
    ? Number(entry)
    : Number.NaN;
}
