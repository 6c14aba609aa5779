import type { z } from 'zod';
import type { BuiltInToolName } from '../../catalogue/builtInToolInfo.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';

/** A tool that the runtime calls by its name alone: arguments and context in, the result text for the model out. */
export interface BuiltInTool {
  schema: z.ZodType;
  /** Takes what the schema yields. */
  run(args: unknown, context: ToolExecutionContext): Promise<string>;
}

export type ToolTable = Partial<Record<BuiltInToolName, BuiltInTool>>;

/** Ties a tool to its schema, whose output is exactly what the tool takes. */
export function implement<Schema extends z.ZodType>(
  schema: Schema,
  run: (args: z.output<Schema>, context: ToolExecutionContext) => Promise<string>,
): BuiltInTool {
  return { schema, run: run as BuiltInTool['run'] };
}
