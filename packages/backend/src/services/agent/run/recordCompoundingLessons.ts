import type { AgentRunStatus } from '@tovrel/shared/chat/agentRuns.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { isTrivialRun } from '../../learning/isTrivialRun.ts';
import type { StoredLesson } from '../../learning/learnedRecords.ts';
import { extractLessons, type Lesson } from '../../learning/lessonExtractors.ts';
import { appendLessonsToMemory, formatLessonMarkdown } from '../../learning/lessonMarkdown.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { getActiveMemoryProfileId } from '../activeMemoryProfile.ts';

const log = logger('AgentService_v2');

export interface EndedRun {
  /** The run's id in the ledger. */
  runId: string;
  status: Exclude<AgentRunStatus, 'running'>;
  /** Why a failed run failed. */
  error?: string;
}

/** Between the look at a memory file and the addition to it, no other run may add the same lesson. */
const memoryTurns = new TurnQueue();

/** Remembers the known failures that an ended run tells of. Never fails: the run is over whatever happens here. */
export async function recordCompoundingLessons(runtime: AgentRuntime, run: EndedRun): Promise<void> {
  const { compoundingStore, agentRunLedger } = runtime.collaborators;
  if (!compoundingStore) return;
  const { runId, status, error } = run;
  try {
    const inputPreview = agentRunLedger?.getRun(runId)?.run.inputPreview;
    if (isTrivialRun(inputPreview, error)) return;
    const lessons = extractLessons(error, inputPreview, status === 'failed' ? status : undefined);
    if (lessons.length === 0) return;
    const stored = compoundingStore.recordLessons(lessons, runId);
    await memoryTurns.run(() => addToMemory(runtime, lessons, stored, runId));
  } catch (failure) {
    log.warn('compounding lesson write failed:', failure);
  }
}

async function addToMemory(
  { services, settings }: AgentRuntime,
  lessons: readonly Lesson[],
  stored: readonly StoredLesson[],
  runId: string,
): Promise<void> {
  const profileId = getActiveMemoryProfileId(settings);
  const origin = { runId, at: new Date().toISOString().slice(0, 10) };
  const { content } = await services.memoryService.getMemorySnapshot(profileId);
  const { added } = appendLessonsToMemory(content, lessons, origin);
  const sections = lessons
    .filter(({ fingerprint }) => added.includes(fingerprint))
    .map((lesson) => {
      const record = stored.find(({ fingerprint }) => fingerprint === lesson.fingerprint);
      return formatLessonMarkdown(lesson, { ...origin, occurrence: record?.occurrences });
    });
  if (sections.length > 0) await services.memoryService.appendMemory(sections.join(''), profileId);
}
