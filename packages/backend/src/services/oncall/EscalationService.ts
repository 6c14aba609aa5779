import { randomUUID } from 'node:crypto';
import type {
  EscalationPolicy,
  OncallPage,
  PageInput,
  PageTarget,
  PagingChannel,
} from '@tovrel/shared/operations/oncall.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const log = logger('oncall');

const DEFAULT_PAGE_LIMIT = 500;

export interface EscalationOptions {
  channels?: readonly PagingChannel[];
  now?: () => number;
  /** How many pages are kept. */
  limit?: number;
  onNotify?: (page: OncallPage, levelIndex: number, targets: PageTarget[]) => void;
}

/** Pages people level by level until somebody acknowledges. Its owner calls `tick` regularly. */
export class EscalationService {
  readonly #policies = new Map<string, EscalationPolicy>();
  readonly #pages = new Map<string, OncallPage>();
  readonly #now: () => number;
  readonly #limit: number;
  readonly #onNotify: EscalationOptions['onNotify'];
  #channels = new Map<string, PagingChannel>();

  constructor({
    channels = [],
    now = Date.now,
    limit = DEFAULT_PAGE_LIMIT,
    onNotify,
  }: EscalationOptions = {}) {
    this.#now = now;
    this.#limit = limit;
    this.#onNotify = onNotify;
    this.setChannels(channels);
  }

  /** Stores or replaces a policy, which may come straight from a client. */
  registerPolicy(policy: EscalationPolicy): void {
    const { id, levels } = policy;
    if (typeof id !== 'string' || !id) throw new Error('policy needs an id');
    if (!Array.isArray(levels) || levels.length === 0)
      throw new Error(`policy ${id} needs at least one level`);
    for (const [index, level] of levels.entries()) {
      if (!Array.isArray(level?.targets) || level.targets.length === 0) {
        throw new Error(`policy ${id} level ${index} has no targets`);
      }
      if (!(level.ackTimeoutMs > 0)) throw new Error(`policy ${id} level ${index} bad ackTimeoutMs`);
    }
    this.#policies.set(id, policy);
  }

  getPolicy(id: string): EscalationPolicy | undefined {
    return this.#policies.get(id);
  }

  listPolicies(): EscalationPolicy[] {
    const nameOf = ({ name }: EscalationPolicy) => String(name ?? '');
    return [...this.#policies.values()].sort((a, b) => nameOf(a).localeCompare(nameOf(b)));
  }

  /** Raises a page. When a notification fails so does the call, but the page stays open and escalates. */
  async page(input: PageInput): Promise<OncallPage> {
    const page = this.open(input);
    await this.notifyLevel(page);
    return page;
  }

  /** Stores a page of which nobody has been told yet. */
  open({ incidentId, policyId, title, severity }: PageInput): OncallPage {
    if (!this.#policies.has(policyId)) throw new Error(`unknown escalation policy: ${policyId}`);
    const now = this.#now();
    const page: OncallPage = {
      id: randomUUID(),
      incidentId,
      policyId,
      levelIndex: 0,
      status: 'open',
      title,
      severity,
      createdAt: now,
      levelEnteredAt: now,
      escalations: 0,
    };
    this.#makeRoom();
    this.#pages.set(page.id, page);
    return page;
  }

  /**
   * Notifies all targets of the page's level side by side: a channel that hangs or fails holds up no other. What failed
   * stands in `untold` as well.
   */
  async notifyLevel(page: OncallPage): Promise<void> {
    const { policyId, levelIndex } = page;
    const targets = this.#policies.get(policyId)?.levels[levelIndex]?.targets;
    if (!targets) return;
    this.#onNotify?.(page, levelIndex, targets);
    page.untold = [];
    await finishAll(targets.map((target) => this.#notify(target, page, levelIndex)));
  }

  acknowledge(pageId: string, by: string): OncallPage {
    const page = this.#requirePage(pageId);
    if (page.status !== 'open') throw new Error(`page ${pageId} is ${page.status}, cannot ack`);
    return Object.assign(page, { status: 'acknowledged', acknowledgedBy: by, acknowledgedAt: this.#now() });
  }

  resolve(pageId: string): OncallPage {
    const page = this.#requirePage(pageId);
    if (page.status === 'resolved') return page;
    return Object.assign(page, { status: 'resolved', resolvedAt: this.#now() });
  }

  /** Moves each overdue page one level on and answers those pages. */
  async tick(): Promise<OncallPage[]> {
    const now = this.#now();
    // All move before the first send, so a tick that overlaps this one finds nothing to do twice.
    const changed = this.openPages().filter((page) => this.#advance(page, now));
    await finishAll(changed.filter(({ status }) => status === 'open').map((page) => this.notifyLevel(page)));
    return changed;
  }

  getPage(id: string): OncallPage | undefined {
    return this.#pages.get(id);
  }

  pagesForIncident(incidentId: string): OncallPage[] {
    return [...this.#pages.values()].filter((page) => page.incidentId === incidentId);
  }

  openPages(): OncallPage[] {
    return [...this.#pages.values()].filter(({ status }) => status === 'open');
  }

  /** Replaces all channels; of two with one name the later wins. */
  setChannels(channels: readonly PagingChannel[]): void {
    this.#channels = new Map(channels.map((channel) => [channel.name, channel]));
  }

  listChannels(): string[] {
    return [...this.#channels.keys()];
  }

  /** Nobody waits for what the timer sends, so the log also tells of a page that did not arrive. */
  async #notify(target: PageTarget, page: OncallPage, levelIndex: number): Promise<void> {
    // Taken now: the next level may come while a channel still hangs.
    const { untold } = page;
    const warn = (reason: string) => {
      untold?.push(`"${target.channel}": ${reason}`);
      log.warn(`The page "${page.title}" did not go out by "${target.channel}": ${reason}`);
    };
    const channel = this.#channels.get(target.channel);
    if (!channel) return warn('no paging channel of this name is enabled');
    try {
      const answer = await channel.send(target, page, levelIndex);
      if (/^skipped/.test(answer)) warn(answer);
    } catch (error) {
      warn(messageOf(error));
      throw error;
    }
  }

  #advance(page: OncallPage, now: number): boolean {
    const policy = this.#policies.get(page.policyId);
    const level = policy?.levels[page.levelIndex];
    // A page that entered its level far in the future was stamped by a clock that has been set right since.
    if (!level || Math.abs(now - page.levelEnteredAt) < level.ackTimeoutMs) return false;
    const nextIndex = (page.levelIndex + 1) % policy.levels.length;
    if (nextIndex === 0 && !policy.repeat) page.status = 'expired';
    else
      Object.assign(page, { levelIndex: nextIndex, escalations: page.escalations + 1, levelEnteredAt: now });
    return true;
  }

  #makeRoom(): void {
    if (this.#pages.size < this.#limit) return;
    const pages = [...this.#pages.values()];
    const dropped = pages.find(({ status }) => status === 'resolved' || status === 'expired') ?? pages[0];
    if (dropped) this.#pages.delete(dropped.id);
  }

  #requirePage(id: string): OncallPage {
    const page = this.#pages.get(id);
    if (!page) throw new Error(`page not found: ${id}`);
    return page;
  }
}

/** Waits for all, then fails with the first failure. */
async function finishAll(work: Promise<unknown>[]): Promise<void> {
  const failed = (await Promise.allSettled(work)).find((outcome) => outcome.status === 'rejected');
  if (failed) throw failed.reason;
}
