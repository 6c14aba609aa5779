import type { z } from 'zod';
import type { OperationsCollaborators } from '../../../ops/OperationsCollaborators.ts';
import type { BuiltInToolName } from '../../catalogue/builtInToolInfo.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { type BuiltInTool, implement } from '../tables/ToolTable.ts';
import { clipToolAnswer } from '../toolAnswers.ts';
import { reportToolCall } from '../toolEvents.ts';

const NOT_WIRED: Record<keyof OperationsCollaborators, string> = {
  agentRunLedger: 'Run ledger is not available in this runtime (no agent run ledger wired).',
  compoundingStore: 'Compounding store is not wired in this runtime.',
  opsService: 'Ops service is not wired in this runtime.',
  sessionLogger:
    'Session logging is not available in this runtime (no session logger wired; enable sessionLogging.enabled in settings).',
};

/** A tool that asks one service and shows its answer as one event; a failure leaves without one. */
export function serviceTool<Name extends keyof OperationsCollaborators, Schema extends z.ZodType>(
  toolName: BuiltInToolName,
  serviceName: Name,
  schema: Schema,
  answer: (
    service: NonNullable<ToolExecutionContext[Name]>,
    args: z.output<Schema>,
    context: ToolExecutionContext,
  ) => string | Promise<string>,
): BuiltInTool {
  return implement(schema, async (args, context) => {
    const service = context[serviceName];
    const output = service ? clipToolAnswer(await answer(service, args, context)) : NOT_WIRED[serviceName];
    reportToolCall(context, toolName, args, output);
    return output;
  });
}

export function isoTime(ms: number): string {
  return new Date(ms).toISOString();
}
