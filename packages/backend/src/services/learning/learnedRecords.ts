import type { Lesson } from './lessonExtractors.ts';

/** A lesson with its history; all times are milliseconds since the epoch. */
export interface StoredLesson extends Omit<Lesson, 'tags'> {
  /** Joined by commas. */
  tags: string;
  /** How many runs have taught it. */
  occurrences: number;
  firstSeenAt: number;
  lastSeenAt: number;
  lastRunId?: string;
}

interface MachineTraits {
  /** See `connectionIdentity`. */
  identity: string;
  host?: string;
  /** Such as "dc", "member" or "workgroup". */
  role?: string;
  domain?: string;
  transport?: string;
  auth?: string;
}

/** What is known about one managed machine. */
export interface EstateFact extends MachineTraits {
  factsJson: string;
  lastSeenAt: number;
}

export interface EstateFactInput extends MachineTraits {
  facts?: Record<string, unknown>;
}

export const GOAL_STATUSES = ['open', 'blocked', 'done', 'abandoned'] as const;
export type GoalStatus = (typeof GOAL_STATUSES)[number];

/** Something that the operator wants of a chat session, however many runs it takes. */
export interface SessionGoal {
  id: string;
  sessionId: string;
  text: string;
  status: GoalStatus;
  blockedBy?: string;
  nextProbe?: string;
  updatedAt: number;
}
