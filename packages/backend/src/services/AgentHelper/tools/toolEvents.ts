import { present } from '../../../util/present.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';

/** Shows a call that was answered at once. Whoever calls this leaves secrets out of `input`. */
export function reportToolCall(
  { sendEvent, sessionId, messageId }: ToolExecutionContext,
  toolName: string,
  input: unknown,
  output: string,
  tabName?: string,
): void {
  sendEvent(sessionId, {
    type: 'tool_call',
    messageId,
    toolName,
    ...present({ tabName }),
    input: JSON.stringify(input ?? {}),
    output,
  });
}

/** Opens the progress block of a call. Whoever calls this leaves secrets out of `input`. */
export function startSubTool(
  { sendEvent, sessionId, messageId }: ToolExecutionContext,
  { input, ...block }: { toolName?: string; title: string; hint?: string; input?: object },
): void {
  sendEvent(sessionId, {
    type: 'sub_tool_started',
    messageId,
    ...block,
    ...(input && { input: JSON.stringify(input) }),
  });
}

/** Ends the progress block that a call has opened, with its answer in it. */
export function finishSubTool(
  { sendEvent, sessionId, messageId }: ToolExecutionContext,
  result: string,
): string {
  sendEvent(sessionId, { type: 'sub_tool_delta', messageId, outputDelta: result });
  sendEvent(sessionId, { type: 'sub_tool_finished', messageId });
  return result;
}
