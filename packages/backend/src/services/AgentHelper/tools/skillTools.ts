import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { abortIfNeeded, isAbortError } from '../../../util/async/abort.ts';
import { USEFUL_SKILL_TAG } from '../messageTags.ts';
import { validateToolArguments } from './validateToolArguments.ts';

export const skillToolSchema = z.object({
  name: z.string().describe('The skill identifier from available_skills'),
});

export const createSkillSchema = z.object({
  name: z.string().describe('The display name of the skill, for example "Docker Cleanup"'),
  description: z.string().describe('A clear description of what this skill does and when to use it.'),
  content: z.string().describe('The complete new skill content in Markdown format.'),
});

/** What the tools ask of the skill store. */
export interface SkillLibrary {
  /** Every skill, also those that the user has switched off. */
  getAll(): Promise<SkillInfo[]>;
  readSkillContentByName(name: string): Promise<{ info: SkillInfo; content: string }>;
  createSkill(name: string, description: string, content: string): Promise<{ skill: SkillInfo }>;
}

export interface SkillToolOutcome {
  kind: 'text' | 'error';
  /** The tool's answer to the model. */
  message: string;
}

/** The skill tool's description, which is also the list of what it can load. */
export function buildSkillToolDescription(skills: readonly SkillInfo[] = []): string {
  return [
    'Load a skill to get detailed instructions for a specific task.',
    'Skills provide specialized knowledge and step-by-step guidance, and may come with supporting files such as scripts and references.',
    'You MUST choose a valid skill name from the list below.',
    'A loaded skill gives you its instructions and a list of the supporting files in its directory.',
    '<available_skills>',
    ...skills.flatMap(({ name, description, isNested }) => [
      '  <skill>',
      `    <name>${name}</name>`,
      `    <description>${description}</description>`,
      `    <type>${isNested ? 'Nested (Complex)' : 'Flat (Simple)'}</type>`,
      '  </skill>',
    ]),
    '</available_skills>',
  ].join('\n');
}

/** Loads one skill's instructions. Takes the call's arguments as the model sent them. */
export async function runSkillTool(
  args: unknown,
  skillService: SkillLibrary | undefined,
  signal?: AbortSignal,
): Promise<SkillToolOutcome> {
  if (!skillService) return failure('SkillService is not initialized.');
  abortIfNeeded(signal);
  const name = requestedSkillName(args);
  // An unreadable store is answered like an empty one: the model goes on without skills.
  const skills = await skillService.getAll().catch((): SkillInfo[] => []);
  abortIfNeeded(signal);
  const skill = skills.find((candidate) => candidate.name === name);
  if (!skill) return { kind: 'error', message: formatMissingSkill(name, skills) };
  try {
    const { info, content } = await skillService.readSkillContentByName(name);
    abortIfNeeded(signal);
    const message = [
      USEFUL_SKILL_TAG,
      `name: ${info.name}`,
      `description: ${info.description}`,
      `path: ${info.filePath}`,
      '',
      content.trim(),
    ].join('\n');
    return { kind: 'text', message };
  } catch (error) {
    if (isAbortError(error)) throw error;
    return failure(messageOf(error));
  }
}

/** Writes a new skill file. Takes the call's arguments as the model sent them. */
export async function runCreateSkillTool(
  args: unknown,
  skillService: SkillLibrary | undefined,
  signal?: AbortSignal,
): Promise<SkillToolOutcome> {
  if (!skillService) return failure('SkillService is not initialized.');
  abortIfNeeded(signal);
  let given: z.output<typeof createSkillSchema>;
  try {
    given = validateToolArguments(createSkillSchema, args);
  } catch (error) {
    return failure(`Invalid parameters for create_skill: ${messageOf(error)}`);
  }
  const { name, description, content } = given;
  try {
    const { skill } = await skillService.createSkill(name, description, content);
    return {
      kind: 'text',
      message: `Successfully created and added new skill: "${skill.name}". You can now see it in the available skills list and use it with the "skill" tool.`,
    };
  } catch (error) {
    if (isAbortError(error)) throw error;
    return failure(`Failed to create skill: ${messageOf(error)}`);
  }
}

function requestedSkillName(args: unknown): string {
  const name = typeof args === 'object' && args !== null && 'name' in args ? args.name : undefined;
  return String(name ?? 'unknown');
}

function formatMissingSkill(name: string, skills: readonly SkillInfo[]): string {
  const known = skills.map((skill) => `- ${skill.name}: ${skill.description}`);
  return [
    `Error: Skill "${name}" not found. You must provide a valid skill name.`,
    '',
    'Available skills:',
    ...(known.length > 0 ? known : ['None']),
    '',
    'Please ensure you use the exact name from the list above.',
  ].join('\n');
}

function failure(reason: string): SkillToolOutcome {
  return { kind: 'error', message: `Error: ${reason}` };
}
