import { clipToolAnswer } from '../../AgentHelper/tools/toolAnswers.ts';
import { redactText } from '../../redaction/redactText.ts';

/** What the model reads of the value that a plugin or an MCP server answers; a value without a text form is silent. */
export function stringifyToolResult(result: unknown): string {
  const text = typeof result === 'string' ? result : (JSON.stringify(result) ?? '');
  // In this order, so that no secret loses the end by which it is recognised.
  return clipToolAnswer(redactText(text));
}
