/** Every step of a short transfer is told. */
const FIRST_REPORTS = 200;
/** More than anybody can see; a client on a slow line has to take them all. */
const REPORTS_PER_SECOND = 50;
/** A report names all sources, so that one of many weighs as much as several others. */
const PATHS_PER_REPORT = 50;

/** Tells which steps of a long transfer are worth a report to every client. */
export class ReportBudget {
  readonly #cost: number;
  #credit = FIRST_REPORTS;
  #countedAt = performance.now();

  constructor(paths: number) {
    this.#cost = Math.min(FIRST_REPORTS, Math.ceil(paths / PATHS_PER_REPORT));
  }

  spend(): boolean {
    const now = performance.now();
    const earned = ((now - this.#countedAt) / 1000) * REPORTS_PER_SECOND;
    this.#credit = Math.min(FIRST_REPORTS, this.#credit + earned);
    this.#countedAt = now;
    if (this.#credit < this.#cost) return false;
    this.#credit -= this.#cost;
    return true;
  }
}
