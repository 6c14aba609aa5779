import {
  buildDescribePayload,
  filterMethods,
  type GatewayMethodInfo,
  METHOD_CATEGORIES,
} from '@tovrel/shared/gateway/methodRegistry.ts';
import { OBSERVABILITY_METHODS } from '@tovrel/shared/gateway/observabilityMethods.ts';
import { z } from 'zod';
import { implement } from '../tables/ToolTable.ts';
import { reportToolCall } from '../toolEvents.ts';

export const listGatewayMethodsSchema = z.object({
  category: z
    .string()
    .optional()
    .describe(`Keep the methods of one category: ${METHOD_CATEGORIES.join(', ')}`),
  prefix: z
    .string()
    .optional()
    .describe(
      'Keep the methods whose name starts with it, such as "observability:", "settings:" or "terminal:"',
    ),
});

export const listGatewayMethods = implement(listGatewayMethodsSchema, async (args, context) => {
  const { version, count, methods } = buildDescribePayload(OBSERVABILITY_METHODS.map((name) => ({ name })));
  const lines = filterMethods(methods, args).map(methodLine);
  const text = `Gateway methods (${lines.length} of ${count}, registry v${version}):\n${lines.join('\n')}`;
  reportToolCall(context, 'list_gateway_methods', args, text);
  return text;
});

function methodLine({ name, category, description, params = {} }: GatewayMethodInfo): string {
  const list = Object.entries(params).map(
    ([param, { type, optional }]) => `${param}${optional ? '?' : ''}:${type}`,
  );
  return `- ${name} [${category}] ${description}${list.length > 0 ? ` (params: ${list.join(', ')})` : ''}`;
}
