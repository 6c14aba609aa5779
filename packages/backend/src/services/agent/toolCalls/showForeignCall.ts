import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { reportToolCall, startSubTool } from '../../AgentHelper/tools/toolEvents.ts';
import { omitCredentials } from '../../redaction/omitCredentials.ts';

/**
 * Shows the call of a tool that knows nothing of the chat, as those of MCP servers and plugins: while it is at work, which
 * may take minutes, and then with its answer.
 */
export async function showForeignCall(
  name: string,
  args: Record<string, unknown>,
  context: ToolExecutionContext,
  answer: Promise<string>,
): Promise<string> {
  const input = omitCredentials(args);
  startSubTool(context, { title: name, hint: Object.keys(input).length > 0 ? JSON.stringify(input) : '' });
  const report = (output: string) => reportToolCall(context, name, input, output);
  try {
    const result = await answer;
    report(result);
    return result;
  } catch (error) {
    if (!context.signal?.aborted) report(messageOf(error));
    throw error;
  }
}
