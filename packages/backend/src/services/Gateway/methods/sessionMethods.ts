import type { HistoryExportMode } from '@tovrel/shared/chat/chatSessions.ts';
import type { HistorySearchOptions } from '@tovrel/shared/chat/historySearch.ts';
import { present } from '../../../util/present.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import { type GatewayMethod, methodsOf, ok } from './GatewayMethod.ts';
import { badRequest, type RequestParameters, readStringParam } from './requestParameters.ts';
import { readStartTaskInput, readStartTaskOptions } from './startTaskInput.ts';

const agent = methodsOf('agentBridge');

const sessionId = (params: RequestParameters) => readStringParam(params, 'sessionId');

/** The methods around chat sessions and the agent's runs in them. */
export const sessionMethods = {
  'gateway:createSession': {
    run: async (_params, { gateway }) => ({ sessionId: await gateway.createSession() }),
  },
  'session:list': {
    run: (_params, { gateway }) => ({ sessions: gateway.listSessionSummaries() }),
  },
  'session:get': {
    run(params, { gateway }) {
      const id = sessionId(params);
      const session = gateway.getSessionSnapshot(id);
      if (!session) throw new WebSocketRpcError('NOT_FOUND', `Session not found: ${id}`);
      return { session };
    },
  },
  'history:search': methodsOf('historyBridge')(
    'searchBounded',
    (params) => [readStringParam(params, 'query'), readSearchOptions(params)],
    { refusal: 'history:search is not available on this gateway (no history bridge).' },
  ),

  'agent:startTask': {
    async run(params, { gateway }) {
      await gateway.dispatchTask(...readTask(params));
      return ok();
    },
  },
  'agent:startTaskAsync': {
    run(params, { gateway, logger }) {
      const task = readTask(params);
      gateway.dispatchTask(...task).catch((error) => {
        logger.error(`[WebSocketGatewayAdapter] Async task failed (session=${task[0]}).`, error);
      });
      return ok();
    },
  },
  'agent:stopTask': {
    async run(params, { gateway }) {
      await gateway.stopTask(sessionId(params));
      return ok();
    },
  },
  'agent:replyMessage': {
    run: (params, { gateway }) =>
      gateway.submitFeedback(readStringParam(params, 'messageId'), params.payload),
  },
  'agent:replyCommandApproval': {
    run(params, { gateway }) {
      const approvalId = readStringParam(params, 'approvalId');
      const decision = readStringParam(params, 'decision');
      if (decision !== 'allow' && decision !== 'deny') {
        throw badRequest('decision must be "allow" or "deny".');
      }
      return gateway.submitFeedback(approvalId, { decision });
    },
  },

  'agent:deleteChatSession': {
    async run(params, { gateway }) {
      await gateway.deleteChatSession(sessionId(params));
      return ok();
    },
  },
  'agent:deleteChatSessions': {
    async run({ sessionIds }, { gateway }) {
      const ids = Array.isArray(sessionIds)
        ? sessionIds.filter((id): id is string => typeof id === 'string' && id !== '')
        : [];
      if (ids.length === 0) throw badRequest('sessionIds must be a non-empty string array.');
      await gateway.deleteChatSessions(ids);
      return ok();
    },
  },
  'agent:renameSession': {
    async run(params, { gateway }) {
      await gateway.renameSession(sessionId(params), readStringParam(params, 'newTitle'));
      return ok();
    },
  },
  'agent:branchFromMessage': {
    run: (params, { gateway }) =>
      gateway.branchSessionFromMessage(sessionId(params), readStringParam(params, 'messageId')),
  },
  'agent:rollbackToMessage': {
    run: (params, { gateway }) =>
      gateway.rollbackSessionToMessage(sessionId(params), readStringParam(params, 'messageId')),
  },
  'agent:exportHistory': agent('exportHistory', (params) => [sessionId(params), readExportMode(params)]),
  'agent:getAllChatHistory': agent('getAllChatHistory', () => []),
  'agent:loadChatSession': agent('loadChatSession', (params) => [readStringParam(params, 'id')], {
    // A map has no JSON form of its own.
    answer: (session) => session && { ...session, messages: Object.fromEntries(session.messages) },
  }),
  'agent:getUiMessages': agent('getUiMessages', (params) => [readStringParam(params, 'id')]),
} satisfies Record<string, GatewayMethod>;

function readTask(params: RequestParameters) {
  return [sessionId(params), readStartTaskInput(params), readStartTaskOptions(params.options)] as const;
}

function readExportMode({ mode }: RequestParameters): HistoryExportMode {
  return mode === 'simple' ? 'simple' : 'detailed';
}

function readSearchOptions(params: RequestParameters): HistorySearchOptions {
  const { wholeWord, includeTitles, sessionLimit, snippetLimit } = params;
  return present({
    wholeWord: wholeWord === true,
    includeTitles: includeTitles !== false,
    sessionLimit: typeof sessionLimit === 'number' ? sessionLimit : undefined,
    snippetLimit: typeof snippetLimit === 'number' ? snippetLimit : undefined,
  });
}
