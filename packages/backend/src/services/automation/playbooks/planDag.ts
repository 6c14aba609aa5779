import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

export interface DagStep {
  id: string;
  name?: string;
  /** The steps to wait for; without a list a step waits for the one before it. */
  dependsOn?: readonly string[];
}

/** Orders steps into waves of positions: each wave holds every step whose dependencies stand in earlier ones. */
export function planDag(steps: readonly DagStep[]): { batches: number[][] } {
  const positions = new Map(steps.map(({ id }, position) => [id, position]));
  const dependencies = steps.map((step, position) => {
    if (!step.dependsOn) return position > 0 ? [position - 1] : [];
    return step.dependsOn.map((id) => {
      const dependency = positions.get(id);
      if (dependency !== undefined) return dependency;
      throw new Error(`Step "${step.name || step.id}" depends on unknown step id "${id}".`);
    });
  });

  const batches: number[][] = [];
  const planned = new Set<number>();
  let waiting = [...steps.keys()];
  while (waiting.length > 0) {
    const batch = waiting.filter((position) =>
      dependencies[position]!.every((dependency) => planned.has(dependency)),
    );
    if (batch.length === 0) {
      const names = waiting.map((position) => steps[position]!.name || steps[position]!.id).filter(Boolean);
      throw new Error(`Dependency cycle detected in playbook steps: ${names.join(', ')}.`);
    }
    for (const position of batch) planned.add(position);
    waiting = waiting.filter((position) => !planned.has(position));
    batches.push(batch);
  }
  return { batches };
}

/** The positions of the steps that run side by side, group by group. Fails also for a playbook that would do nothing. */
export function planGroups({ steps, maxParallelSteps = 1 }: Pick<Playbook, 'steps' | 'maxParallelSteps'>) {
  if (steps.length === 0) throw new Error('it has no steps');
  return planDag(steps).batches.flatMap((wave) => chunk(wave, Math.max(1, maxParallelSteps)));
}

/** Why the steps cannot be planned, or null when they can. */
export function validateDag(steps: readonly DagStep[]): string | null {
  try {
    planDag(steps);
    return null;
  } catch (error) {
    return messageOf(error);
  }
}

/** Consecutive groups of `size` items; a size of 0 or less gives one group. */
export function chunk<Item>(list: readonly Item[], size: number): Item[][] {
  const length = size > 0 ? Math.max(1, Math.floor(size)) : list.length;
  const groups: Item[][] = [];
  for (let start = 0; start < list.length; start += length) groups.push(list.slice(start, start + length));
  return groups;
}
