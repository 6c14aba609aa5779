import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { z } from 'zod';

/**
 * The arguments as the tool takes them; the failure lists everything that is wrong with them. One that the tool does not
 * know is a failure too: without its `cwd` a command runs in another directory than the model meant.
 */
export function validateToolArguments<Schema extends z.ZodType>(
  schema: Schema,
  args: unknown,
): z.output<Schema> {
  const parsed = schema.safeParse(args);
  if (!parsed.success) throw new Error(z.prettifyError(parsed.error));
  const ignored = listIgnored(args, parsed.data);
  if (ignored.length > 0) throw new Error(`This tool has no ${ignored.join(', ')}. Nothing was done.`);
  return parsed.data;
}

/** The paths of all members of which the schema has taken nothing over. */
function listIgnored(given: unknown, taken: unknown, path = ''): string[] {
  if (Array.isArray(given) && Array.isArray(taken))
    return given.flatMap((item, index) => listIgnored(item, taken[index], `${path}[${index}]`));
  if (!isPlainObject(given) || !isPlainObject(taken)) return [];
  return Object.entries(given).flatMap(([name, value]) => {
    const place = path ? `${path}.${name}` : name;
    return name in taken ? listIgnored(value, taken[name], place) : [`\`${place}\``];
  });
}
