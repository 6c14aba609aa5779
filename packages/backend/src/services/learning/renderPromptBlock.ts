import type { EstateFact, StoredLesson } from './learnedRecords.ts';

/** Machines, and lessons, that a prompt has room for. */
const MAX_ENTRIES = 12;

/** The part of a system prompt that tells of known machines and of what earlier failures have taught. */
export function renderPromptBlock(facts: readonly EstateFact[], lessons: readonly StoredLesson[]): string {
  const lines = ['# Compounding knowledge (auto)'];
  if (facts.length > 0) lines.push('', '## Estate', ...facts.slice(0, MAX_ENTRIES).map(describeMachine));
  if (lessons.length > 0) {
    lines.push('', '## Never-do (from prior failures)', ...lessons.slice(0, MAX_ENTRIES).map(describeLesson));
  }
  return lines.join('\n');
}

/** A machine as one item of a list. */
export function describeMachine({ identity, role, domain, transport, auth }: EstateFact): string {
  const access = [transport, auth].filter(Boolean).join('/');
  return `- ${[identity, role, domain, access].filter(Boolean).join(' · ')}`;
}

function describeLesson({ fingerprint, occurrences, neverDo, instead }: StoredLesson): string {
  return `- [${fingerprint} ×${occurrences}] NEVER: ${neverDo}\n  INSTEAD: ${instead}`;
}
