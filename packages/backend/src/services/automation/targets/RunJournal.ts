import { existsSync, readFileSync, rmSync } from 'node:fs';
import { logger } from '@tovrel/shared/util/logger.ts';
import { parseJsonFile } from '../../../util/disk/parseJsonFile.ts';
import { replaceFileSync } from '../../../util/disk/replaceFile.ts';

const log = logger('automation');

export const RUN_JOURNAL_FILE_NAME = 'korvash-task-runs.json';

/** A task or playbook, and since when a run of it is under way. */
type Run = [id: string, since: string, kind: 'task' | 'playbook'];

/** Keeps on disk which runs are under way: the next process learns of those that this one did not outlive. */
export class RunJournal {
  readonly #path: string;
  readonly #underWay = new Set<Run>();

  constructor(path: string) {
    this.#path = path;
  }

  /** What the last process left unfinished, oldest first; it is told once. */
  takeUnfinished(): Run[] {
    if (!existsSync(this.#path)) return [];
    const text = readFileSync(this.#path, 'utf8');
    rmSync(this.#path);
    const runs = parseJsonFile(text);
    if (!Array.isArray(runs)) return [];
    return runs.map(([id, since, kind]) => [String(id), String(since), kind === 'playbook' ? kind : 'task']);
  }

  /** Answers a function that ends the run. */
  begin(kind: Run[2], id: string): () => void {
    const run: Run = [id, new Date().toISOString(), kind];
    this.#underWay.add(run);
    this.#write();
    return () => {
      this.#underWay.delete(run);
      this.#write();
    };
  }

  #write(): void {
    log.attempt('Noting the runs under way', undefined, () => {
      if (this.#underWay.size === 0) rmSync(this.#path, { force: true });
      else replaceFileSync(this.#path, JSON.stringify([...this.#underWay]));
    });
  }
}
