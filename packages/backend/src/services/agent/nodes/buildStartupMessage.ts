/*
 * Turns the input of a run into the first state that its later steps work on. The input is parsed
 * into a form for display and an enriched form for the model; the first goes to the user interface
 * and the second into the history, both under one message id. The system prompt is built anew from
 * memory, learned knowledge and open goals, and takes its place in the stored messages. Whatever
 * can take time happens before the abort check, and from there to the returned state nothing is
 * awaited.
 */
import { type ChatMessage, getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { abortIfNeeded } from '../../../util/async/abort.ts';
import { InputParseHelper, type ParsedInput } from '../../AgentHelper/input/InputParseHelper.ts';
import {
  USER_INPUT_TAG,
  USER_INSERTED_INPUT_INSTRUCTION,
  USER_INSERTED_INPUT_TAG,
} from '../../AgentHelper/messageTags.ts';
import {
  createBaseSystemPromptText,
  upsertSingleSystemMessageByText,
} from '../../AgentHelper/prompts/baseSystemPrompt.ts';
import type { MemoryPromptInput } from '../../AgentHelper/prompts/memoryPrompt.ts';
import {
  listToldSystemInfo,
  prependSystemInfoToUserInput,
} from '../../AgentHelper/prompts/systemInfoPrompt.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import { buildDynamicRequestHistory } from '../../AgentHelper/utils/messages/requestHistory.ts';
import { getActiveMemoryProfileId } from '../activeMemoryProfile.ts';
import { resolvePassChatMentionDetails } from '../passChat/passChatMentions.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { createHumanMessage, withMessageId } from '../toolCalls/toolMessages.ts';
import { findLatestTotalTokens } from './countedTokens.ts';

const log = logger('AgentService_v2');

/** The part of the learning store's knowledge that every prompt carries, in characters. */
const COMPOUNDING_PROMPT_MAX_CHARS = 3500;

/** The part of the model's window that a list of saved connections may take. */
const SAVED_LIST_SHARE = 0.15;

/** Puts the user's request before the model, under a system prompt that is up to date. */
export async function buildStartupMessage(
  { messages }: AgentState,
  run: AgentRun,
): Promise<AgentStateUpdate> {
  run.runtime.services.terminalService.userWritesToChat(run.sessionId);
  const parsed = await parseInput(run);
  const systemPrompt = await buildSystemPrompt(run, parsed.displayContent);
  // Created before the event is published, since the event needs the id of this very message.
  const request = createRequestMessage(run, parsed, messages);
  // Only now, when nothing can come between what the user sees and what the history holds. After a stop, what this step
  // answers no longer counts: the run's end then shows and stores the request.
  abortIfNeeded(run.signal);
  run.publish({
    type: 'user_input',
    messageId: getMessageId(request)!,
    content: parsed.displayContent,
    inputKind: run.startMode,
    ...(parsed.inputImages.length > 0 && { inputImages: parsed.inputImages }),
  });
  // Older messages get their ids here as well, so the returned history does not mix messages with
  // and without one.
  const history = upsertSingleSystemMessageByText(messages, systemPrompt).map((message) =>
    withMessageId(message),
  );
  // The request comes last, behind any notice of an interruption, so that the model answers the
  // request. The token count is that of the earlier history and does not yet include the new
  // request; manageTokens sets its own estimate against it.
  return {
    messages: [...history, ...(run.interruptionNotice ? [run.interruptionNotice] : []), request],
    token_state: { current_tokens: findLatestTotalTokens(history), max_tokens: run.maxTokens },
  };
}

function parseInput({ runtime, input, startMode, binding }: AgentRun): Promise<ParsedInput> {
  const { skillService, terminalService, imageAttachmentService } = runtime.services;
  // Input that is inserted into a conversation gets its own tag and an instruction with it, where
  // a normal request gets just the tag.
  const insertion = {
    userInputTag: USER_INSERTED_INPUT_TAG,
    userInputInstruction: USER_INSERTED_INPUT_INSTRUCTION,
    keepTaggedBodyLiteral: true,
  };
  return InputParseHelper.parseAndEnrich(input, skillService, terminalService, {
    ...(startMode === 'inserted' ? insertion : { userInputTag: USER_INPUT_TAG }),
    includeContextDetails: true,
    modelSupportsImage: binding.readFileSupport.image,
    imageAttachmentService,
    passChatMentionResolver: (references) => resolvePassChatMentionDetails(runtime, references),
  });
}

/**
 * Keeps both forms of the input in one message: the content is what the model reads, while
 * original_input and input_images keep what the user entered.
 */
function createRequestMessage(
  run: AgentRun,
  parsed: ParsedInput,
  history: readonly ChatMessage[],
): ChatMessage {
  const { displayContent, enrichedContent, inputImages, modelImages } = parsed;
  const text = run.startMode === 'inserted' ? enrichedContent : withSystemInfo(run, enrichedContent, history);
  const images = modelImages.map(({ dataUrl }) => ({
    type: 'image_url' as const,
    image_url: { url: dataUrl },
  }));
  // With images the content becomes a list that starts with the text: "Look" and two images give
  // three parts. A request of images alone gets a fixed sentence, so its text part is not empty.
  const content =
    images.length > 0
      ? [{ type: 'text' as const, text: text || 'User attached image inputs.' }, ...images]
      : text;
  return createHumanMessage(content, {
    original_input: displayContent,
    input_kind: run.startMode,
    ...(inputImages.length > 0 && { input_images: inputImages }),
  });
}

/** An inserted message belongs to a run that knows its workspace already. */
function withSystemInfo(
  { runtime, sessionId, maxTokens }: AgentRun,
  text: string,
  history: readonly ChatMessage[],
): string {
  const { terminalService } = runtime.services;
  // What the history has told already is passed along as well, read from the view that requests
  // are built from rather than from the stored messages. The limit for saved lists follows the
  // window: 100,000 tokens leave them the characters of 15,000. When the window is not above zero,
  // no limit is passed.
  return prependSystemInfoToUserInput(text, terminalService.getDisplayTerminals(), sessionId, {
    isTerminalReconnectable: (terminalId) => terminalService.isTerminalReconnectable(terminalId),
    savedSshConnections: runtime.settings?.connections?.ssh ?? [],
    savedWinrmConnections: runtime.settings?.connections?.winrm ?? [],
    told: listToldSystemInfo(buildDynamicRequestHistory(history)),
    ...(maxTokens > 0 && { maxListChars: TokenManager.charsIn(maxTokens * SAVED_LIST_SHARE) }),
  });
}

async function buildSystemPrompt(run: AgentRun, userInput: string): Promise<string> {
  const prompt = createBaseSystemPromptText(await readMemory(run, userInput));
  return [prompt, ...describeLearnedKnowledge(run)].join('\n\n');
}

/** Nothing when memory is switched off, or cannot be read: the agent can work without it. */
async function readMemory({ runtime }: AgentRun, userInput: string): Promise<MemoryPromptInput | undefined> {
  const { services, settings } = runtime;
  // Just an explicit false switches memory off; missing settings leave it on.
  if (settings?.memory?.enabled === false) return undefined;
  try {
    const memory = await services.memoryService.getMemorySnapshot(getActiveMemoryProfileId(settings));
    return { memoryFilePath: memory.filePath, memoryContent: memory.content, userInput };
  } catch (error) {
    log.warn('Failed to load memory.md for system prompt injection:', error);
    return undefined;
  }
}

/**
 * Answers the blocks that follow the base prompt, or none without a store. Goals that are neither
 * open nor blocked are left out, and a blocked one names its obstacle, as in "- [blocked] Deploy
 * (no access)".
 */
function describeLearnedKnowledge({ runtime, sessionId }: AgentRun): string[] {
  const store = runtime.collaborators.compoundingStore;
  if (!store) return [];
  const goals = store
    .listGoals(sessionId)
    .filter(({ status }) => status === 'open' || status === 'blocked')
    .map(({ status, text, blockedBy }) => `- [${status}] ${text}${blockedBy ? ` (${blockedBy})` : ''}`);
  // Empty blocks are dropped, since the caller joins with blank lines and would otherwise leave
  // gaps in the prompt.
  return [
    store.promptBlock(COMPOUNDING_PROMPT_MAX_CHARS),
    goals.length > 0 ? ['# Open goals this session', ...goals].join('\n') : '',
  ].filter((block) => block !== '');
}
