import { DEFAULT_MEMORY_CONTENT } from '../../memory/FileMemoryStore.ts';
import type { Lesson } from './lessonExtractors.ts';

export interface LessonOrigin {
  /** Year, month and day, as in "2026-02-28"; today's date in UTC by default. */
  at?: string;
  runId?: string;
  /** How many runs have taught the lesson so far. */
  occurrence?: number;
}

/** The section by which a memory file keeps a lesson. */
export function formatLessonMarkdown(lesson: Lesson, origin: LessonOrigin = {}): string {
  const { at = new Date().toISOString().slice(0, 10), runId, occurrence = 1 } = origin;
  const run = runId ? ` run ${runId}` : '';
  const seen = occurrence > 1 ? ` (seen x${occurrence})` : '';
  return `## LESSON (auto, ${at},${run})${seen}

**${lesson.title}**

${lesson.body}

- NEVER: ${lesson.neverDo}
- INSTEAD: ${lesson.instead}
- fingerprint: \`${lesson.fingerprint}\`
`;
}

/** Adds the lessons that the memory does not hold yet; `added` names them by their fingerprints. */
export function appendLessonsToMemory(
  current: string,
  lessons: readonly Lesson[],
  origin?: LessonOrigin,
): { next: string; added: string[] } {
  let next = current === '' || current.endsWith('\n') ? current : `${current}\n`;
  if (next.trim() === '') next = `${DEFAULT_MEMORY_CONTENT}\n`;
  const added: string[] = [];
  for (const lesson of lessons) {
    if (memoryHasFingerprint(next, lesson.fingerprint)) continue;
    next += formatLessonMarkdown(lesson, origin);
    added.push(lesson.fingerprint);
  }
  return { next, added };
}

export function memoryHasFingerprint(memory: string, fingerprint: string): boolean {
  return memory.includes(`\`${fingerprint}\``) || memory.includes(`\n${fingerprint}\n`);
}
