import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import type { Destination } from '../targets/destinations.ts';
import { addressOf } from '../targets/resolveTargets.ts';

/** The machines on which runs of each task are under way: the next run leaves them out and works on the others. */
export class BusyMachines {
  readonly #claimed = new Set<string>();

  isFree(task: ScheduledTask, machine: Destination): boolean {
    return (task.maxConcurrent ?? 1) > 1 || !this.#claimed.has(keyOf(task, machine));
  }

  claim(task: ScheduledTask, machine: Destination): void {
    this.#claimed.add(keyOf(task, machine));
  }

  release(task: ScheduledTask, machine: Destination): void {
    this.#claimed.delete(keyOf(task, machine));
  }
}

function keyOf({ id }: ScheduledTask, machine: Destination): string {
  return `${id} ${addressOf(machine)}`;
}
