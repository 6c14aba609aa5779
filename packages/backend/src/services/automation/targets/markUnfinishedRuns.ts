import { logger } from '@tovrel/shared/util/logger.ts';
import type { AutomationManager } from '../AutomationManager.ts';
import type { RunJournal } from './RunJournal.ts';

const log = logger('automation');

/** What the last process did not see to its end has failed. */
export function markUnfinishedRuns(manager: AutomationManager, journal: RunJournal): void {
  for (const [id, since, kind] of journal.takeUnfinished()) {
    const entries = kind === 'task' ? manager.listScheduledTasks() : manager.listPlaybooks();
    const entry = entries.find((candidate) => candidate.id === id);
    if (!entry) continue;
    log.warn(`${kind} "${entry.name}" was under way since ${since} when the process ended`);
    const failure = 'the process ended during the run';
    if (kind === 'task') manager.markScheduledTaskRun(id, failure, since);
    else manager.markPlaybookRun(id, failure, since);
  }
}
