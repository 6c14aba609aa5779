import { z } from 'zod';

/** The arguments as the tool takes them; the failure lists everything that is wrong with them. */
export function validateToolArguments<Schema extends z.ZodType>(
  schema: Schema,
  args: unknown,
): z.output<Schema> {
  const parsed = schema.safeParse(args);
  if (!parsed.success) throw new Error(z.prettifyError(parsed.error));
  return parsed.data;
}
