import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { z } from 'zod';
import { quotePosixWord } from '../../../../util/text/quotePosixWord.ts';
import type { ObservabilityHandle } from '../../../observability/createObservability.ts';
import type { BuiltInToolName } from '../../catalogue/builtInToolInfo.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { checkCommandsPolicy } from '../commands/commandPolicyCheck.ts';
import { type BuiltInTool, implement } from '../tables/ToolTable.ts';
import { clipToolAnswer } from '../toolAnswers.ts';
import { reportToolCall } from '../toolEvents.ts';

interface ObservabilityTool<Schema extends z.ZodType> {
  name: BuiltInToolName;
  schema: Schema;
  /** Stands before a failure's message in the answer; without it a failure is the runtime's to tell. */
  failurePrefix?: string;
  /** The arguments as the chat may show them. */
  shown?(args: z.output<Schema>): object;
  answer(
    args: z.output<Schema>,
    handle: ObservabilityHandle,
    context: ToolExecutionContext,
  ): string | Promise<string>;
}

const PLAIN_WORD = /^[\w@%+=:,./-]+$/;

/**
 * Why the command policy refuses programs that a tool runs on this machine, each with its arguments; nothing when it allows
 * them. What they are set up to run may stand in files that the agent can write.
 */
export async function refusalOfPrograms(
  commands: readonly (readonly string[])[],
  toolName: BuiltInToolName,
  context: ToolExecutionContext,
): Promise<string> {
  const lines = commands.map((words) =>
    words.map((word) => (PLAIN_WORD.test(word) ? word : quotePosixWord(word))).join(' '),
  );
  const { message } = await checkCommandsPolicy(lines, toolName, context, { machines: ['this machine'] });
  return message;
}

/** A tool that answers one text from the observability services and shows that text in the chat. */
export function observabilityTool<Schema extends z.ZodType>(tool: ObservabilityTool<Schema>): BuiltInTool {
  const { name, schema, failurePrefix } = tool;

  async function answer(args: z.output<Schema>, context: ToolExecutionContext): Promise<string> {
    if (!context.observability) return `${name} is not available in this runtime (observability not wired).`;
    try {
      return await tool.answer(args, context.observability, context);
    } catch (error) {
      context.signal?.throwIfAborted();
      if (failurePrefix === undefined) throw error;
      return `${failurePrefix}: ${messageOf(error)}`;
    }
  }

  return implement(schema, async (args, context) => {
    const text = clipToolAnswer(await answer(args, context));
    reportToolCall(context, name, tool.shown?.(args) ?? args, text);
    return text;
  });
}
