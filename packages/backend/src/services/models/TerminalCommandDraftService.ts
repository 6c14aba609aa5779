/*
 * Turns a request in plain words into a shell command for one terminal tab by asking the global
 * model of a profile. The request is trimmed and checked, the terminal and the model are looked
 * up, and the tab's data and recent output become a system and a human message. The model's stored
 * capabilities decide how it is asked, and failed attempts go through the retry helper. The answer
 * is freed from a surrounding fence and returned, but not run here. The service holds no state of
 * its own between drafts; the log gets sizes and a redacted preview.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { TerminalRecord, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { frameTerminalContent } from '../AgentHelper/tools/toolTabs.ts';
import type { ChatModel } from '../AgentHelper/utils/client/chatModel.ts';
import { createChatModel } from '../AgentHelper/utils/client/modelConfig.ts';
import { invokeWithRetry, MODEL_RETRY_MAX } from '../AgentHelper/utils/client/modelRetry.ts';
import { type AskingWay, askModel, chooseAskingWay } from '../AgentHelper/utils/modelQuestion.ts';
import { redactText } from '../redaction/redactText.ts';

const log = logger('TerminalCommandDraftService');

/**
 * Serves both the request for output and the heading in the message, so the two cannot drift
 * apart.
 */
const COMMAND_DRAFT_CONTEXT_LINES = 100;
/** A person waits for the draft: the pauses do not grow. */
const DRAFT_RETRY_DELAYS_MS = [1000, 1000, 1000];
const MAX_LOGGED_COMMAND_LENGTH = 160;
const DECISION_NAME = 'terminal_command_draft';
/**
 * The system prompt spells this name out by hand, so a new name has to be entered there too.
 */
const TOOL_NAME = 'exec_command';

/**
 * The minimum length does not stop a command of blanks; that is caught after the answer has been
 * normalised.
 */
const COMMAND_DRAFT_SCHEMA = z.object({
  command: z
    .string()
    .min(1)
    .describe(
      'The shell command or shell snippet to paste into the current terminal tab. Do not include a trailing newline, tab id, or wait mode.',
    ),
});

/**
 * Holds the fixed rules only; what depends on the tab goes into the human message. Models may
 * still add a fence or a newline against these rules, which is why the answer is normalised.
 */
const SYSTEM_PROMPT = [
  'You are Korvash Terminal Command Draft.',
  "Turn the user's request into one shell command or snippet that will be pasted into the current terminal tab.",
  'Infer the intent by combining the request with the recent terminal content.',
  'The recent terminal content is critical context: resolve omitted paths, file names, commands, tools, next steps and the state of the workflow from it.',
  'When the request is ambiguous or underspecified, continue the workflow that best matches the recent terminal content.',
  'Answer only through the exec_command schema or tool.',
  'The schema has exactly one field: command.',
  'Include neither tabIdOrName nor waitMode, no explanations, no markdown fences and no trailing newline.',
  'Do not ignore the recent terminal content when you choose the command.',
  "Use only the tab's system info and recent visible output given in the request.",
].join('\n');

const TOOL_INSTRUCTION = [
  `You must return the answer by calling tool "${TOOL_NAME}".`,
  'Do not return plain text.',
  'Do not include waitMode or tabIdOrName.',
  'Return only one tool call.',
].join('\n');

export interface CommandDraftRequest {
  terminalId: string;
  /** What the user wants, in plain words. */
  prompt: string;
  /** The model profile whose global model writes the command. */
  profileId: string;
}

/**
 * Apart from the model, the fields are spread into the start line of the log, so whatever is added
 * here is logged as well.
 */
interface CommandDraftModelBinding {
  model: ChatModel;
  supportsStructuredOutput: boolean;
  supportsObjectToolChoice: boolean;
  profileId: string;
  profileName: string;
  globalModelId: string;
  globalModelName: string;
}

interface Terminals {
  getTerminalById(terminalId: string): TerminalRecord | undefined;
  /**
   * An empty string means that there is no output, and a fixed sentence then takes its place.
   */
  getRecentOutput(terminalId: string, lines: number): string;
}

/** Writes a shell command for a tab from a request in plain words; the user reviews and runs it. */
export class TerminalCommandDraftService {
  readonly #terminals: Terminals;
  /**
   * Read anew for each draft, so a changed profile applies from the next request on.
   */
  readonly #settings: { getSettings(): Pick<BackendSettings, 'models'> };

  constructor(terminals: Terminals, settings: { getSettings(): Pick<BackendSettings, 'models'> }) {
    this.#terminals = terminals;
    this.#settings = settings;
  }

  /**
   * Checks the input in a fixed order and rejects with the first problem. Problems found before
   * the start line is logged reach the caller alone; later ones are logged as well.
   */
  async generateCommandDraft(
    request: Partial<CommandDraftRequest>,
    signal?: AbortSignal,
  ): Promise<{ command: string }> {
    const startedAt = performance.now();
    // Missing values and null become empty strings, so absent and blank fields are refused by the
    // same tests below.
    const [terminalId, prompt, profileId] = [request.terminalId, request.prompt, request.profileId].map(
      (value) => String(value ?? '').trim(),
    ) as [string, string, string];
    if (!terminalId) throw new Error('Missing terminalId.');
    if (!prompt) throw new Error('Missing prompt.');
    if (!profileId) throw new Error('Missing profileId.');
    const terminal = this.#terminals.getTerminalById(terminalId);
    if (!terminal) throw new Error(`Terminal not found: ${terminalId}`);

    const binding = this.#resolveModelBinding(profileId);
    const recentOutput =
      this.#terminals.getRecentOutput(terminalId, COMMAND_DRAFT_CONTEXT_LINES) ||
      'No recent terminal output available.';
    const strategy = chooseAskingWay({
      structuredOutput: binding.supportsStructuredOutput,
      objectToolChoice: binding.supportsObjectToolChoice,
    });
    // Takes the client object out, leaving names, ids and flags for the log.
    const { model, ...loggedBinding } = binding;
    // Shared by the start, finish and failure lines, so that they can be matched with each other.
    const subject = {
      terminalId,
      resolvedModelName: binding.globalModelName,
      source: 'profile_global_model',
      strategy,
    };
    // Output and prompt appear as sizes, not as text: a screen of "nginx: failed" is logged as 1
    // line and 13 characters.
    log.info('Start', {
      ...subject,
      ...loggedBinding,
      terminalTitle: terminal.title,
      resolvedModelId: binding.globalModelId,
      recentOutputLines: recentOutput.split(/\r?\n/).length,
      recentOutputChars: recentOutput.length,
      promptChars: prompt.length,
      messageCount: 2,
    });
    // Based on the monotonic timer, so a change of the system clock does not distort it.
    const elapsedMs = () => Math.round(performance.now() - startedAt);
    try {
      const messages = buildDraftMessages(terminal, recentOutput, prompt);
      const answer = await askForCommand(binding, strategy, messages, signal);
      const command = normalizeDraftCommand(answer.command);
      // Runs after normalising, since a fence around an empty line has characters but no command.
      // It also lies outside the retries, so an empty draft fails at once.
      if (!command) throw new Error('Model returned an empty command draft.');
      // Redaction comes before the cut: cutting first could leave part of a secret that is no
      // longer recognised as one.
      log.info('Finished', {
        ...subject,
        elapsedMs: elapsedMs(),
        commandChars: command.length,
        commandPreview: redactText(command).slice(0, MAX_LOGGED_COMMAND_LENGTH),
      });
      return { command };
    } catch (error) {
      log.error('Failed', {
        ...subject,
        elapsedMs: elapsedMs(),
        error: messageOf(error),
      });
      // The same error goes on to the caller; the log line is only a record of it.
      throw error;
    }
  }

  /** Only the profile's global model serves. */
  #resolveModelBinding(profileId: string): CommandDraftModelBinding {
    const { profiles, items } = this.#settings.getSettings().models;
    const profile = profiles.find(({ id }) => id === profileId);
    if (!profile) throw new Error(`Command draft profile not found: ${profileId}`);
    const item = items.find(({ id }) => id === profile.globalModelId);
    // A model that is not in the list and one without a key end in the same message.
    if (!item?.apiKey) {
      throw new Error(`Command draft global model is invalid for profile: ${profileId}`);
    }
    // A capability counts only when it is stored as true, so a model that was never probed is
    // treated as lacking it. A blank profile name falls back to the id.
    return {
      model: createChatModel(item, 0.1, profile),
      supportsStructuredOutput: item.supportsStructuredOutput === true,
      supportsObjectToolChoice: item.supportsObjectToolChoice === true,
      profileId,
      profileName: profile.name?.trim() || profileId,
      globalModelId: item.id,
      globalModelName: item.model || item.name || item.id,
    };
  }
}

/**
 * Packs the messages, the schema and the tool into one question that suits any way of asking, and
 * repeats it through the retry helper.
 */
function askForCommand(
  { model, globalModelName }: CommandDraftModelBinding,
  strategy: AskingWay,
  messages: ChatMessage[],
  signal: AbortSignal | undefined,
): Promise<z.infer<typeof COMMAND_DRAFT_SCHEMA>> {
  const question = {
    name: DECISION_NAME,
    messages,
    schema: COMMAND_DRAFT_SCHEMA,
    tool: {
      name: TOOL_NAME,
      description:
        'Return the command draft to paste into the current terminal tab. The schema has only one field: command.',
    },
    toolInstruction: TOOL_INSTRUCTION,
  };
  // The index starts at 0, so the first attempt logs nothing here and the second is reported as
  // attempt 2.
  const attempt = (index: number) => {
    if (index > 0) {
      log.warn(`Retrying ${strategy} decision`, {
        decisionName: DECISION_NAME,
        resolvedModelName: globalModelName,
        attempt: index + 1,
      });
    }
    return askModel(model, strategy, question, signal);
  };
  // The signal goes to the request and to the retry helper, so a cancelled draft is known to both.
  return invokeWithRetry(attempt, MODEL_RETRY_MAX, DRAFT_RETRY_DELAYS_MS, signal);
}

/**
 * Lays out the tab's data, the output and the wish under fixed headings, with the wish last. The
 * output is framed so that the model can tell terminal text from the request.
 */
function buildDraftMessages(terminal: TerminalRecord, recentOutput: string, prompt: string): ChatMessage[] {
  const request = [
    'CURRENT_TERMINAL_TAB:',
    `ID: ${terminal.id}`,
    `Title: ${terminal.title}`,
    `Type: ${terminal.type}`,
    `Runtime State: ${terminal.runtimeState || 'unknown'}`,
    `Remote OS: ${terminal.remoteOs || 'unknown'}`,
    `System Info: ${formatSystemInfo(terminal.systemInfo)}`,
    '',
    `RECENT_VISIBLE_OUTPUT_LAST_${COMMAND_DRAFT_CONTEXT_LINES}_LINES:`,
    frameTerminalContent(recentOutput),
    '',
    'USER_REQUEST:',
    prompt,
  ];
  return [
    { type: 'system', data: { content: SYSTEM_PROMPT } },
    { type: 'human', data: { content: request.join('\n') } },
  ];
}

function formatSystemInfo(info: TerminalSystemInfo | undefined): string {
  // Covers a tab whose system details are not known.
  if (!info) return 'Unavailable';
  return [
    `os=${info.os}`,
    `platform=${info.platform}`,
    `release=${info.release}`,
    `arch=${info.arch}`,
    `hostname=${info.hostname}`,
    `remote=${info.isRemote ? 'yes' : 'no'}`,
    `shell=${info.shell || 'unknown'}`,
  ].join(', ');
}

/** Takes the command out of the fence that some models put around it; everything inside stays as written. */
export function normalizeDraftCommand(raw: string): string {
  // Line ends are unified first because the pattern below knows only the newline; a lone carriage
  // return becomes one too.
  const text = raw.replace(/\r\n?/g, '\n').trim();
  // The pattern has to span the whole text, so a fence after an introduction stays. The middle
  // part is greedy and crosses lines, so it runs to the last fence and keeps inner ones. The label
  // may hold word characters and hyphens: bash fits, c++ does not and leaves the text as it is.
  const fenced = /^```[\w-]*\n(.*)\n```$/s.exec(text);
  return fenced ? fenced[1]!.trim() : text;
}
