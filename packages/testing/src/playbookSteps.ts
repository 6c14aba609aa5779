import type { PlaybookStep } from '@tovrel/shared/automation/automation.ts';

let steps = 0;

/** A step that runs the command; `undo` is the command of its rollback. */
export function step(
  command: string,
  { undo, ...more }: Partial<PlaybookStep> & { undo?: string } = {},
): PlaybookStep {
  return {
    id: `step-${++steps}`,
    kind: 'command',
    command,
    ...(undo && { rollback: { kind: 'command', command: undo } }),
    ...more,
  };
}
