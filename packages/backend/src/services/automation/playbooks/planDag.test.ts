/*
 * Feeds planDag tables of step lists and compares the whole result, or the whole error message.
 * The numbers in the expected waves are positions in the list given, not ids.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DagStep, planDag } from './planDag.ts';

test('steps run in waves after all that they wait for', () => {
  // In the fourth case "b" has no list and so waits for position 0, as "c" does by name; both
  // share the second wave, and naming "a" twice changes nothing.
  const cases: [steps: DagStep[], batches: number[][]][] = [
    [[], []],
    [
      [{ id: 'a' }, { id: 'b' }, { id: 'c' }],
      [[0], [1], [2]],
    ],
    [
      [{ id: 'a', dependsOn: [] }, { id: 'b', dependsOn: [] }, { id: 'c' }],
      [[0, 1], [2]],
    ],
    [
      [{ id: 'a', dependsOn: [] }, { id: 'b' }, { id: 'c', dependsOn: ['a', 'a'] }],
      [[0], [1, 2]],
    ],
    [
      [
        { id: 'late', dependsOn: ['early'] },
        { id: 'early', dependsOn: [] },
      ],
      [[1], [0]],
    ],
  ];
  for (const [steps, batches] of cases) assert.deepEqual(planDag(steps), { batches });
});

test('a plan that cannot be carried out names the steps that are to blame', () => {
  // "b" has no list, so it waits for "a", which waits for "b". "c" is named too, since it waits
  // behind them, while "free" was planned in the first wave.
  const cases: [steps: DagStep[], message: string][] = [
    [[{ id: 'a', name: 'Patch', dependsOn: ['x'] }], 'Step "Patch" depends on unknown step id "x".'],
    [[{ id: 'a', dependsOn: ['a'] }], 'Dependency cycle detected in playbook steps: a.'],
    [
      [
        { id: 'a', dependsOn: ['b'] },
        { id: 'b', name: 'B' },
        { id: 'free', dependsOn: [] },
        { id: 'c', dependsOn: ['b'] },
      ],
      'Dependency cycle detected in playbook steps: a, B, c.',
    ],
  ];
  for (const [steps, message] of cases) assert.throws(() => planDag(steps), { message });
});
