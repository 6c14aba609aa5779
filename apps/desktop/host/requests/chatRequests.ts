/*
 * Routes the chat channels to two objects: one for the chats that are open, with their drafts, and
 * one for the prompts that wait in a queue. Showing, closing and drafting pass the asking page
 * along, while the queue calls drop it and go by their own arguments alone.
 */
import type { ChatRequests } from '@tovrel/shared/desktop/chats.ts';
import type { OpenChats } from '../chats/OpenChats.ts';
import type { PromptQueues } from '../chats/PromptQueues.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';

/**
 * Nothing is kept or caught here, so what either object answers or throws is the outcome of the
 * request.
 */
export function chatRequests(chats: OpenChats, queues: PromptQueues): RequestHandlers<keyof ChatRequests> {
  return {
    'chats:list': () => chats.list(),
    'chats:show': (page, sessionIds) => chats.show(page, sessionIds),
    'chats:close': (page, sessionId) => chats.closeIn(page, sessionId),
    'chats:setDraft': (page, sessionId, draft) => chats.change(sessionId, { draft }, page),
    'chats:setQueueMode': (_page, ...mode) => queues.setMode(...mode),
    'chats:addPrompt': (_page, ...prompt) => queues.add(...prompt),
    'chats:takePrompt': (_page, ...prompt) => queues.take(...prompt),
    'chats:movePrompt': (_page, ...move) => queues.move(...move),
    'chats:startQueue': (_page, sessionId) => queues.start(sessionId),
    'chats:stopQueue': (_page, sessionId) => queues.stop(sessionId),
  };
}
