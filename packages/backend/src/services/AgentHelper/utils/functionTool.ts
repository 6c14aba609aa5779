import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { z } from 'zod';

const MAX_TOOL_NAME_LENGTH = 64;

/** Turns a schema into the JSON Schema that providers take for tools and structured answers. */
export function toProviderSchema(schema: z.ZodType): Record<string, unknown> {
  const { $schema, ...jsonSchema } = z.toJSONSchema(schema, {
    // Strict providers refuse limits on values; the answer is validated on arrival anyway.
    override: (context) => {
      delete context.jsonSchema.minLength;
    },
  });
  return jsonSchema;
}

/** A tool's arguments as the model gives them: one with a default may be left out. */
export function toParameters(schema: z.ZodType): Record<string, unknown> {
  const { $schema, ...parameters } = z.toJSONSchema(schema, { io: 'input' });
  return parameters;
}

export function createFunctionTool(name: string, description: string, schema: z.ZodType): FunctionTool {
  return { type: 'function', function: { name, description, parameters: toProviderSchema(schema) } };
}

/**
 * The name by which a provider takes a tool; any other has it refuse the whole request. MCP servers and plugins name
 * their tools as they like, and models call some that nobody has.
 */
export function toToolName(name: string): string {
  return name.replaceAll(/[^\w-]/g, '_').slice(0, MAX_TOOL_NAME_LENGTH);
}
