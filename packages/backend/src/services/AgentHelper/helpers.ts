/*
 * Joins two things in one object: a set of model, message and tool functions imported from
 * elsewhere, and a slot for the function that delivers agent events. The functions need no setup,
 * but the slot starts out empty, so setEventPublisher has to run before the first sendEvent. After
 * that, events pass straight to the publisher with their session id, and nothing is queued or kept
 * here.
 */
import type { AgentEvent, AgentEventSender } from '@tovrel/shared/chat/agentEvents.ts';
import { isAbortError } from '../../util/async/abort.ts';
import { dedupeToolsByName, getEnabledBuiltInTools } from './utils/boundTools.ts';
import { extractErrorDetails } from './utils/client/errorDetails.ts';
import { computeReadFileSupport, createChatModel, getMaxTokensForModel } from './utils/client/modelConfig.ts';
import { invokeWithRetry, isRetryableError } from './utils/client/modelRetry.ts';
import { buildActionModelHistory } from './utils/messages/actionModelHistory.ts';
import { isEphemeral, markEphemeral } from './utils/messages/ephemeralMessages.ts';
import { extractText, parseStrictJsonObject } from './utils/messages/messageText.ts';

export type AgentEventPublisher = AgentEventSender;

/** The agent's way to its users, and the model-call utilities behind one object that tests can replace. */
export class AgentHelpers {
  /**
   * These fields hold the imported functions themselves, without a wrapper, so a call through the
   * object behaves like a direct call.
   */
  readonly buildActionModelHistory = buildActionModelHistory;
  readonly getMaxTokensForModel = getMaxTokensForModel;
  readonly extractText = extractText;
  readonly parseStrictJsonObject = parseStrictJsonObject;
  readonly markEphemeral = markEphemeral;
  readonly isEphemeral = isEphemeral;
  readonly createChatModel = createChatModel;
  readonly computeReadFileSupport = computeReadFileSupport;
  readonly getEnabledBuiltInTools = getEnabledBuiltInTools;
  readonly dedupeToolsByName = dedupeToolsByName;
  readonly invokeWithRetry = invokeWithRetry;
  readonly isRetryableError = isRetryableError;
  readonly extractErrorDetails = extractErrorDetails;
  readonly isAbortError = isAbortError;

  #publisher: AgentEventPublisher | null = null;

  setEventPublisher(publisher: AgentEventPublisher): void {
    // There is one slot and no list of listeners: a second call replaces the earlier publisher.
    this.#publisher = publisher;
  }

  /**
   * Gives null before setup, where sendEvent would throw.
   */
  getEventPublisher(): AgentEventPublisher | null {
    return this.#publisher;
  }

  /** Hands the event on in the caller's own turn, so that clients see all events in the order of these calls. */
  sendEvent(sessionId: string, event: AgentEvent): void {
    // Throwing makes a wrong start order visible; a silent return would lose the event.
    if (!this.#publisher) throw new Error('Agent event publisher is not initialized');
    this.#publisher(sessionId, event);
  }
}
