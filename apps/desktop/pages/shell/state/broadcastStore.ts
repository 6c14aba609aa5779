import { makeAutoObservable } from 'mobx';

/** Answers which of the terminals have got it. */
type WriteBroadcast = (terminalIds: string[], data: string, originId: string) => Promise<string[]>;

/** The group of terminals of one window that all receive what is typed into any of them. */
export class BroadcastStore {
  enabled = false;
  readonly memberIds = new Set<string>();
  /** These receive nothing, but what is typed into them still goes to the others. */
  readonly pausedIds = new Set<string>();
  /** What was typed last has not reached these: they are not connected, or have missed the beginning of the line. */
  missedIds: readonly string[] = [];
  readonly #write: WriteBroadcast;

  constructor(write: WriteBroadcast) {
    this.#write = write;
    makeAutoObservable(this);
  }

  get activeMemberIds(): string[] {
    return this.enabled ? [...this.memberIds].filter((id) => !this.pausedIds.has(id)) : [];
  }

  isMember(id: string): boolean {
    return this.memberIds.has(id);
  }

  toggle(): void {
    this.enabled = !this.enabled;
  }

  setEnabled(enabled: boolean): void {
    this.enabled = enabled;
  }

  addMember(id: string): void {
    this.memberIds.add(id);
  }

  removeMember(id: string): void {
    this.memberIds.delete(id);
    this.pausedIds.delete(id);
  }

  toggleMember(id: string): void {
    if (this.isMember(id)) this.removeMember(id);
    else this.addMember(id);
  }

  setPaused(id: string, paused: boolean): void {
    if (paused) this.pausedIds.add(id);
    else this.pausedIds.delete(id);
  }

  togglePaused(id: string): void {
    this.setPaused(id, !this.pausedIds.has(id));
  }

  prune(liveIds: ReadonlySet<string>): void {
    for (const id of [...this.memberIds]) if (!liveIds.has(id)) this.removeMember(id);
  }

  clear(): void {
    this.memberIds.clear();
    this.pausedIds.clear();
    this.enabled = false;
  }

  /** The tabs that also receive what is typed into this one. */
  targetsOf(originId: string): string[] {
    return this.isMember(originId) ? this.activeMemberIds.filter((id) => id !== originId) : [];
  }

  /** Sends what was typed into a member to the other members, and answers at once to which. */
  fanOut(originId: string, data: string): string[] {
    const targets = this.targetsOf(originId);
    // The origin has its input already.
    if (targets.length > 0)
      this.#write(targets, data, originId).then(
        (reachedIds) => this.setMissed(targets.filter((id) => !reachedIds.includes(id))),
        () => this.setMissed(targets),
      );
    return targets;
  }

  setMissed(ids: readonly string[]): void {
    this.missedIds = ids;
  }
}

export const broadcastStore = new BroadcastStore((...args) => korvash.terminal.writeBroadcast(...args));
