// Machine-made messages stand in the history as human messages; each kind begins with its tag, which ends in a
// line feed of its own. The base system prompt explains the tags to the model.

export const SYS_INFO_MARKER = 'CURRENT_SYSTEM_INFO_MSG:\n';
export const KORVASH_BASE_SYSTEM_MARKER = '# Role: Korvash Assistant';
export const USER_INPUT_TAG = 'USER_REQUEST_IS:\n';
export const USER_INSERTED_INPUT_TAG = 'USER_INTERRUPT_INSERTED_REQUEST:\n';
export const CONTINUE_INSTRUCTION_TAG = 'AGENT_CONTINUE_INSTRUCTION:\n';
export const SELF_CORRECTION_INPUT_TAG = 'AGENT_SELF_CORRECTION_CONSTRAINT:\n';
export const AGENT_NOTIFICATION_TAG = 'AGENT_NOTIFICATION:\n';
export const WHAT_HAVE_DONE_IN_THE_PAST_TAG = 'WHAT_HAVE_DONE_IN_THE_PAST:\n';
export const USEFUL_SKILL_TAG = 'USEFUL_SKILL_DETAIL:\n';
export const FILE_CONTENT_TAG = 'FILE_CONTENT:\n';
export const TERMINAL_CONTENT_TAG = 'TERMINAL_CONTENT:\n';
export const PASS_CHAT_HISTORY_TAG = 'PASS_CHAT_HISTORY_DETAIL:\n';
export const GLOBAL_MEMORY_TAG = 'GLOBAL_MEMORY_MD:\n';

export const USER_INPUT_TAGS: readonly string[] = [USER_INPUT_TAG, USER_INSERTED_INPUT_TAG];

/** What makes a human message a round of its own; inserted and machine-made messages are none. */
export const NORMAL_USER_INPUT_TAGS: readonly string[] = [USER_INPUT_TAG];

export const USER_INSERTED_INPUT_INSTRUCTION =
  'The user inserted a message mid-run. Based on the latest input, decide whether to adjust and continue the previous task, or stop the previous path and switch to a new task.';

export const PASS_CHAT_LOCAL_PATH_SCOPE =
  "The Markdown export path is on Korvash's local host filesystem (local://default), not inside any SSH/remote terminal tab or the current/active user terminal tab unless that tab is explicitly local.";

/** The plain text of a message's content: its text parts joined by line feeds. */
export function extractTextFromMessageContent(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return textOf(content) ?? '';
  return content
    .map((part) => (typeof part === 'string' ? part : textOf(part)))
    .filter((text) => text !== undefined)
    .join('\n');
}

function textOf(part: unknown): string | undefined {
  if (typeof part !== 'object' || part === null || !('text' in part)) return undefined;
  return typeof part.text === 'string' ? part.text : undefined;
}

export function hasAnyTagInMessageContent(content: unknown, tags: readonly string[]): boolean {
  const text = extractTextFromMessageContent(content);
  return text !== '' && tags.some((tag) => text.includes(tag));
}

export function hasAnyNormalUserInputTag(content: unknown): boolean {
  return hasAnyTagInMessageContent(content, NORMAL_USER_INPUT_TAGS);
}
