import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import type { NatsEventBus } from '../services/automation/triggers/mesh/NatsEventBus.ts';

/** Where the wings of one host differ from those of another. */
export interface Edges {
  /** The mesh, connected or not; without it triggers see only this host's events. */
  natsBus?: NatsEventBus;
  /** A host that gives this keeps no schedule: it is told of a due task, runs none and fires no schedule trigger. */
  onTaskDue?: (task: ScheduledTask) => void;
}
