import type { AgentEvent, StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import { type ChatMessage, getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { normalizeInputPayload } from '../../AgentHelper/input/normalizeInputPayload.ts';
import { USER_INPUT_TAG, USER_INSERTED_INPUT_TAG } from '../../AgentHelper/messageTags.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { createHumanMessage } from '../toolCalls/toolMessages.ts';

/** What one run tells the users of its session. */
export class RunEvents {
  readonly #runtime: AgentRuntime;
  readonly #sessionId: string;
  readonly #runId: string | undefined;
  #hasShownRequest = false;
  #isSilenced = false;
  #awaitsFirstApproval = false;

  constructor(runtime: AgentRuntime, sessionId: string, runId: string | undefined) {
    this.#runtime = runtime;
    this.#sessionId = sessionId;
    this.#runId = runId;
  }

  readonly publish = (event: AgentEvent): void => {
    if (this.#isSilenced) return;
    this.#awaitsFirstApproval = event.type === 'command_ask' && event.approvalId === event.messageId;
    this.#send(event);
  };

  /** Whether the run stands at the first question of a tool call, which has done nothing yet. */
  get awaitsFirstApproval(): boolean {
    return this.#awaitsFirstApproval;
  }

  /** Lets nothing more through from steps that go on although the run is over. */
  silence(): void {
    this.#isSilenced = true;
  }

  /**
   * Shows the request as it was typed when the run has ended before it could look into it, and answers the message for
   * the history; nothing when the request has been shown.
   */
  showRequest(input: UserInputPayload, startMode: StartMode): ChatMessage | undefined {
    if (this.#hasShownRequest) return undefined;
    const { text, images } = normalizeInputPayload(input);
    const inputImages = images.length > 0 ? images : undefined;
    const tag = startMode === 'inserted' ? USER_INSERTED_INPUT_TAG : USER_INPUT_TAG;
    const request = createHumanMessage(tag + text, {
      original_input: text,
      input_kind: startMode,
      ...(inputImages && { input_images: inputImages }),
    });
    this.#send({
      type: 'user_input',
      messageId: getMessageId(request)!,
      content: text,
      inputKind: startMode,
      ...(inputImages && { inputImages }),
    });
    return request;
  }

  tellFailure(error: unknown): void {
    const details = this.#runtime.helpers.extractErrorDetails(error);
    this.#send({ type: 'error', message: messageOf(error), details });
    if (this.#runId) this.#runtime.doneEmittedForRunIds.add(this.#runId);
  }

  #send(event: AgentEvent): void {
    if (event.type === 'user_input') this.#hasShownRequest = true;
    this.#runtime.helpers.sendEvent(this.#sessionId, event);
  }
}
