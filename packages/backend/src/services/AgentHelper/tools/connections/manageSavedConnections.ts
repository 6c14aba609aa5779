import { z } from 'zod';
import { omitCredentials } from '../../../redaction/omitCredentials.ts';
import type { ConnectionManager } from '../../../settings/ConnectionManager.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { toParameters } from '../../utils/functionTool.ts';
import { reportToolCall } from '../toolEvents.ts';
import { changeConnections } from './changeConnections.ts';

type ConnectionToolArgs<Fields> =
  | { action: 'create' | 'delete' | 'list'; id?: string; connection?: Fields }
  | { action: 'update'; id?: string; connection?: Partial<Fields> };

/** What tells the tool of one kind of connection from those of the others. */
export interface ConnectionTool<Entry extends { id: string; name: string }, Fields extends { name: string }> {
  name: string;
  /** The kind as texts name it. */
  kind: string;
  list(manager: ConnectionManager): readonly Entry[];
  create(manager: ConnectionManager, fields: Fields): Entry;
  /** Changes what `fields` holds and leaves the rest of the stored entry as it is. */
  update(manager: ConnectionManager, stored: Entry, fields: Partial<Fields>): Entry;
  delete(manager: ConnectionManager, id: string): boolean;
  summarize(entry: Entry): string;
  texts: {
    requiredFields: string;
    duplicate: string;
    /** What to do with the new connection, up to its name. */
    nextStep: [before: string, after: string];
    updateWithoutId: string;
    updateWithoutFields: string;
    deleteWithoutId: string;
  };
}

/** Answers that the tools whose texts are terse share. */
export const TERSE_REFUSALS = {
  updateWithoutId: 'update requires an `id` and a `connection` object with the fields to change.',
  updateWithoutFields: 'update requires an `id` and a `connection` object with the fields to change.',
  deleteWithoutId: 'delete requires an `id`.',
};

/** Lists or changes the saved connections of one kind. */
export async function manageSavedConnections<
  Entry extends { id: string; name: string },
  Fields extends { name: string },
>(
  tool: ConnectionTool<Entry, Fields>,
  args: ConnectionToolArgs<Fields>,
  context: ToolExecutionContext,
): Promise<string> {
  const manager = context.connectionManager;
  const answer = manager
    ? await changeConnections(manager, (draft) => carryOut(tool, args, draft), tool.name, context)
    : 'Connection management is not available in this runtime (no connection manager wired).';
  reportToolCall(context, tool.name, omitCredentials(args), answer);
  return answer;
}

function carryOut<Entry extends { id: string; name: string }, Fields extends { name: string }>(
  tool: ConnectionTool<Entry, Fields>,
  args: ConnectionToolArgs<Fields>,
  manager: ConnectionManager,
): string {
  const { kind, texts } = tool;
  const { id } = args;
  switch (args.action) {
    case 'list': {
      const entries = tool.list(manager);
      if (entries.length === 0) {
        return `No saved ${kind} connections configured. Use action="create" to add one.`;
      }
      return [`Saved ${kind} connections (${entries.length}):`, ...entries.map(tool.summarize)].join('\n');
    }
    case 'create': {
      const fields = args.connection;
      if (!fields) return `create requires a \`connection\` object with ${texts.requiredFields}.`;
      if (tool.list(manager).some(({ name }) => name === fields.name)) {
        return `${texts.duplicate} "${fields.name}" already exists. Choose a unique name or use action="update".`;
      }
      const entry = tool.create(manager, fields);
      const [before, after] = texts.nextStep;
      return `Created saved ${kind} connection: ${tool.summarize(entry)}. ${before} "${entry.name}"${after}`;
    }
    case 'update': {
      const fields = args.connection;
      if (!id) return texts.updateWithoutId;
      if (!fields) return texts.updateWithoutFields;
      const stored = tool.list(manager).find((entry) => entry.id === id);
      if (!stored) {
        return `No saved ${kind} connection with id "${id}". Use action="list" to see valid ids.`;
      }
      return `Updated saved ${kind} connection: ${tool.summarize(tool.update(manager, stored, fields))}.`;
    }
    case 'delete':
      if (!id) return texts.deleteWithoutId;
      return tool.delete(manager, id)
        ? `Deleted saved ${kind} connection id="${id}".`
        : `No saved ${kind} connection with id="${id}" (nothing deleted).`;
  }
}

/**
 * The arguments of a connection tool. The model reads what a new connection needs and what is filled in for it; an
 * update takes the same fields, but needs none of them and fills in nothing.
 */
export function connectionToolSchema<CreateForm extends z.ZodObject, UpdateForm extends z.ZodObject>(
  createForm: CreateForm,
  updateForm: UpdateForm,
  descriptions: { action: string; id?: string },
) {
  const id = z.string().optional();
  const connection = createForm.optional();
  const published = z.object({
    action: z.enum(['create', 'update', 'delete', 'list']).describe(descriptions.action),
    id: descriptions.id ? id.describe(descriptions.id) : id,
    connection,
  });
  const validated = z.discriminatedUnion('action', [
    z.object({ action: z.enum(['create', 'delete', 'list']), id, connection }),
    z.object({ action: z.literal('update'), id, connection: updateForm.optional() }),
  ]);
  return z.unknown().meta(toParameters(published)).pipe(validated);
}
