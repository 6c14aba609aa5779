import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

export interface ReplayStep {
  tool: string;
  args: PlainObject;
  /** The output to pretend. */
  stub: string;
}

export interface ReplayResult {
  runId: string;
  steps: { tool: string; usedStub: true; output: string }[];
  wouldHaveCalled: string[];
}

/** A step as the model or a client writes it. */
export function toReplayStep({
  tool,
  args,
  output,
}: {
  tool: string;
  args?: unknown;
  output?: unknown;
}): ReplayStep {
  return { tool, args: asRecord(args), stub: typeof output === 'string' ? output : '' };
}

/** Goes through the steps without calling any tool. */
export function replayWithStubs(runId: string, steps: readonly ReplayStep[]): ReplayResult {
  return {
    runId,
    steps: steps.map(({ tool, stub }) => ({ tool, usedStub: true, output: stub })),
    wouldHaveCalled: steps.map(({ tool }) => tool),
  };
}

export function breakpointBefore(breakpointTool: string, nextTool: string): boolean {
  return breakpointTool === nextTool;
}
