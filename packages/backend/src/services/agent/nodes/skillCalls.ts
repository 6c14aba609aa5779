import { USEFUL_SKILL_TAG } from '../../AgentHelper/messageTags.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { runCreateSkillTool, runSkillTool, type SkillLibrary } from '../../AgentHelper/tools/skillTools.ts';
import { reportToolCall } from '../../AgentHelper/tools/toolEvents.ts';

export async function runSkillCall(
  args: Record<string, unknown>,
  { sessionId, messageId, sendEvent, signal }: ToolExecutionContext,
  skillService: SkillLibrary,
): Promise<string> {
  sendEvent(sessionId, {
    type: 'sub_tool_started',
    messageId,
    title: 'Skill',
    hint: `${args.name || 'unknown'}...`,
    input: JSON.stringify(args),
  });
  try {
    const { kind, message } = await runSkillTool(args, skillService, signal);
    if (kind === 'text') {
      const outputDelta = message.slice(message.indexOf(USEFUL_SKILL_TAG) + USEFUL_SKILL_TAG.length).trim();
      sendEvent(sessionId, { type: 'sub_tool_delta', messageId, outputDelta });
    }
    return message;
  } finally {
    sendEvent(sessionId, { type: 'sub_tool_finished', messageId });
  }
}

export async function runCreateSkillCall(
  args: Record<string, unknown>,
  context: ToolExecutionContext,
  skillService: SkillLibrary,
): Promise<string> {
  const { message } = await runCreateSkillTool(args, skillService, context.signal);
  reportToolCall(context, 'create_skill', args, message);
  return message;
}
