/*
 * Turns the mentions in a user's text into one string of tagged blocks for the model. The text is
 * scanned once per kind, and the blocks come out in a fixed order: skills, tabs, files, then
 * chats, and within a kind by first appearance. Repeated mentions are folded together before
 * anything is fetched. The lookups run one after another, and a failed one is logged and gives an
 * empty string or a short notice, so it does not cost the other blocks.
 */
import { decodeMentionComponent } from '@tovrel/shared/chat/mentionText.ts';
import { parseTerminalScopedFilePath } from '@tovrel/shared/terminals/terminalScopedFilePath.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import {
  FILE_CONTENT_TAG,
  PASS_CHAT_HISTORY_TAG,
  TERMINAL_CONTENT_TAG,
  USEFUL_SKILL_TAG,
} from '../messageTags.ts';
import type { SkillLibrary } from '../tools/skillTools.ts';
import { formatTerminalStatusHeader, frameTerminalContent } from '../tools/toolTabs.ts';
import { findMentions } from './findMentions.ts';
import {
  type FileTerminals,
  readSmallTextFileViaLocalPath,
  readSmallTextFileViaTerminal,
} from './readSmallTextFile.ts';

const log = logger('InputParseHelper');

export type SkillReader = Pick<SkillLibrary, 'readSkillContentByName'>;

export type MentionedTerminals = FileTerminals &
  Pick<TerminalService, 'getDisplayTerminals' | 'getRecentOutput' | 'getTerminalRuntimeSnapshot'>;

/** Another chat that the user points at. */
export interface PassChatReference {
  sessionId: string;
  title?: string;
}

export interface MentionResolvers {
  /** Answers the blocks that tell the model of these chats; without it chat mentions stay plain text. */
  passChatMentionResolver?: (references: PassChatReference[]) => Promise<string>;
}

/** What the text's mentions point at, in blocks for the model; what cannot be fetched only lacks its block. */
export async function describeMentions(
  text: string,
  skillService: SkillReader,
  terminalService: MentionedTerminals,
  { passChatMentionResolver }: MentionResolvers,
): Promise<string> {
  const blocks: string[] = [];
  const skillNames = new Set(findMentions(text, 'SKILL').map(([name]) => name));
  for (const name of skillNames) blocks.push(await describeSkill(name, skillService));
  // A tab's id is the second field: [MENTION_TAB:#web##t2#] gives t2. The default only satisfies
  // the type, since findMentions reports no tab without both fields.
  const tabIds = new Set(findMentions(text, 'TAB').map(([, id = '']) => id));
  for (const id of tabIds) blocks.push(describeTab(id, terminalService));
  for (const file of collectFiles(text)) blocks.push(await describeFile(file, terminalService));
  blocks.push(await describeChats(collectChats(text), passChatMentionResolver));
  return blocks.join('');
}

async function describeSkill(name: string, skillService: SkillReader): Promise<string> {
  try {
    const { info, content } = await skillService.readSkillContentByName(name);
    return `${USEFUL_SKILL_TAG}Skill Name: ${name}\nSkill Path: ${info.filePath}\nContent:\n${content}\n\n`;
  } catch (error) {
    log.warn(`Failed to fetch skill: ${name}`, error);
    return '';
  }
}

function describeTab(id: string, terminalService: MentionedTerminals): string {
  try {
    // Matched by id, as titles may repeat or change. A tab that is not listed gives no block and
    // no log entry.
    const terminal = terminalService.getDisplayTerminals().find((candidate) => candidate.id === id);
    if (!terminal) return '';
    const snapshot = terminalService.getTerminalRuntimeSnapshot(id);
    // Without a snapshot the status line is dropped, but the output is still shown.
    const status = snapshot ? `${formatTerminalStatusHeader(snapshot)}\n` : '';
    const content = frameTerminalContent(terminalService.getRecentOutput(id));
    return `${TERMINAL_CONTENT_TAG}${status}Terminal Tab: ${terminal.title} (ID: ${id})\n${content}\n\n`;
  } catch (error) {
    log.warn(`Failed to fetch terminal output: ${id}`, error);
    return '';
  }
}

interface MentionedFile {
  /** Absent for a file of the host that runs the agent. */
  terminalId?: string;
  filePath: string;
}

function collectFiles(text: string): MentionedFile[] {
  const files = new Map<string, MentionedFile>();
  for (const [path] of findMentions(text, 'FILE')) {
    const file = parseTerminalScopedFilePath(path) ?? { filePath: path.trim() };
    // The key is the whole record, so the same path on two tabs stays two files, while an exact
    // repeat keeps its first place. A path that is blank after trimming is dropped.
    if (file.filePath) files.set(JSON.stringify(file), file);
  }
  return [...files.values()];
}

async function describeFile(
  { terminalId, filePath }: MentionedFile,
  terminalService: MentionedTerminals,
): Promise<string> {
  const text =
    terminalId === undefined
      ? await readSmallTextFileViaLocalPath(filePath)
      : await readSmallTextFileViaTerminal(terminalService, { terminalId, filePath });
  // Compared with undefined, so that an empty text still gets its block.
  return text === undefined ? '' : `${FILE_CONTENT_TAG}<${filePath}>\n${text}\n\n`;
}

function collectChats(text: string): PassChatReference[] {
  const references = new Map<string, PassChatReference>();
  for (const [id, title] of findMentions(text, 'PASS_CHAT')) {
    const sessionId = id.trim();
    // The first mention of a chat wins, title included; a later one cannot add a title that the
    // first lacked.
    if (!sessionId || references.has(sessionId)) continue;
    // Spreading an absent or empty title adds nothing, so the key is missing instead of undefined.
    references.set(sessionId, { sessionId, ...(title && { title: decodeMentionComponent(title) }) });
  }
  return [...references.values()];
}

async function describeChats(
  references: PassChatReference[],
  resolve: MentionResolvers['passChatMentionResolver'],
): Promise<string> {
  if (references.length === 0 || !resolve) return '';
  try {
    // The await matters: without it a rejected promise would leave the function past the catch
    // below.
    return await resolve(references);
  } catch (error) {
    log.warn('Failed to resolve pass-chat mention:', error);
    // Unlike the other kinds, a failure here is told to the model.
    return `${PASS_CHAT_HISTORY_TAG}Failed to prepare referenced chat history. The raw mention label remains in the user request.\n\n`;
  }
}
