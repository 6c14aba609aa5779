/*
 * Picks from a long conversation the few messages needed to judge a command. One walk from the
 * newest message backwards gathers tagged human messages and finds where the newest normal request
 * stands; what follows that request is added, shortened if long.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import {
  hasAnyNormalUserInputTag,
  hasAnyTagInMessageContent,
  NORMAL_USER_INPUT_TAGS,
  SYS_INFO_MARKER,
} from '../../messageTags.ts';

const MAX_REQUESTS = 3;
const MAX_DETAILS = 10;

/** The short history on which the action model judges a command: the last requests and what followed the newest. */
export function buildActionModelHistory(allMessages: readonly ChatMessage[]): ChatMessage[] {
  // A message with only the marker can fill a place among the requests, but does not start the
  // details.
  const tags = [...NORMAL_USER_INPUT_TAGS, SYS_INFO_MARKER];
  const requests: ChatMessage[] = [];
  let newestRequestIndex = -1;
  for (let index = allMessages.length - 1; index >= 0; index--) {
    const message = allMessages[index]!;
    if (message.type !== 'human') continue;
    const { content } = message.data;
    if (newestRequestIndex < 0 && hasAnyNormalUserInputTag(content)) newestRequestIndex = index;
    if (requests.length < MAX_REQUESTS && hasAnyTagInMessageContent(content, tags)) requests.unshift(message);
    if (newestRequestIndex >= 0 && requests.length === MAX_REQUESTS) break;
  }
  const details = newestRequestIndex < 0 ? [] : allMessages.slice(newestRequestIndex + 1);
  // With 25 details, the notice stands for the oldest 15 and the last 10 follow.
  if (details.length <= MAX_DETAILS) return [...requests, ...details];
  const notice: ChatMessage = {
    type: 'human',
    data: { content: '... (some execution details omitted) ...' },
  };
  return [...requests, notice, ...details.slice(-MAX_DETAILS)];
}
