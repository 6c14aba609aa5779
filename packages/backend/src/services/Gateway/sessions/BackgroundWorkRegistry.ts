import { present } from '../../../util/present.ts';
import type { BackgroundWork } from '../../agent/GatewayHooks.ts';

/** One kind of background work of one agent run. Work may be reported as completed before it is registered. */
export class BackgroundWorkRegistry<Work extends object> {
  readonly #owner: Pick<BackgroundWork, 'sessionId' | 'agentRunId'>;
  readonly #idOf: (work: Work) => string;
  readonly #records = new Map<string, Work & BackgroundWork>();

  constructor(owner: Pick<BackgroundWork, 'sessionId' | 'agentRunId'>, idOf: (work: Work) => string) {
    this.#owner = owner;
    this.#idOf = idOf;
  }

  register(work: Work): void {
    this.#record(work);
  }

  complete(work: Work): void {
    this.#record(work).completedAt = Date.now();
  }

  /** The unfinished work that no earlier call has named. */
  consumeUnfinished(): (Work & BackgroundWork)[] {
    const unfinished = [...this.#records.values()].filter(
      ({ completedAt, guardNotifiedAt }) => completedAt === undefined && guardNotifiedAt === undefined,
    );
    for (const record of unfinished) record.guardNotifiedAt = Date.now();
    return unfinished;
  }

  /** The newest report wins, member by member; one without a result leaves the result that is known. */
  #record(work: Work): Work & BackgroundWork {
    const id = this.#idOf(work);
    const record = this.#records.get(id) ?? { ...work, ...this.#owner, id, createdAt: Date.now() };
    Object.assign(record, present(work));
    this.#records.set(id, record);
    return record;
  }
}
