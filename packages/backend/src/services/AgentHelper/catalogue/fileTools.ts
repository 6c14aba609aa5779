import type { ToolEntry } from './ToolEntry.ts';

const UNAVAILABLE_TAB_RULE =
  'If the target tab is disconnected or not ready, the tool returns an explicit terminal_status and changes no file.';
const PATH_RULE =
  '- Use absolute paths when possible; relative paths resolve from the working directory of the terminal tab.';

/** For changing files, and for skills, which are files too. */
export const fileTools = [
  {
    name: 'create_or_edit',
    runs: 'in turn',
    inGraphs: false,
    description: [
      'File creation and editing: the agent may use write_file to create or overwrite whole files and edit_file to replace exact strings in files.',
      'This is a permission setting for the user, not a tool name that the model sees.',
    ].join('\n'),
    shortDescription: 'Create or edit a file',
  },
  {
    name: 'write_file',
    runs: 'in turn',
    inGraphs: false,
    description: [
      'Create or overwrite a file by writing its full content.',
      UNAVAILABLE_TAB_RULE,
      'Use this tool to create a new file, or to replace the whole content of an existing file when that is what you want.',
      '',
      'Key rules:',
      '- Always provide the complete desired content in content.',
      '- Do not use this tool for small targeted replacements inside an existing file; use edit_file for those.',
      PATH_RULE,
      '',
      'Inputs:',
      '- tabIdOrName: ID or name of the terminal tab',
      '- filePath: the file to create or overwrite',
      '- content: the full file contents to write',
    ].join('\n'),
    shortDescription: 'Write a full file (replace contents)',
  },
  {
    name: 'edit_file',
    runs: 'in turn',
    inGraphs: false,
    description: [
      'Edit a file by replacing an exact string with another string.',
      UNAVAILABLE_TAB_RULE,
      'Use this tool for targeted changes to existing files.',
      '',
      'Key rules:',
      '- oldString must match the file exactly, including indentation and line breaks.',
      '- newString must differ from oldString.',
      '- If oldString occurs more than once, include more surrounding context or set replaceAll=true.',
      PATH_RULE,
      '',
      'Inputs:',
      '- tabIdOrName: ID or name of the terminal tab',
      '- filePath: the file to edit',
      '- oldString: the exact text to replace',
      '- newString: the replacement text',
      '- replaceAll: replace every occurrence of oldString',
    ].join('\n'),
    shortDescription: 'Edit a file by replacing an exact string',
  },
  {
    name: 'skill',
    runs: 'in turn',
    inGraphs: false,
    description:
      'Load a skill to get detailed instructions for a specific task. Skills provide specialized knowledge, step-by-step guidance, and may include supporting files (scripts, references).',
    shortDescription: 'Load a skill for task guidance',
  },
  {
    name: 'create_skill',
    runs: 'in turn',
    inGraphs: false,
    description:
      'Create a new skill in Korvash skills. ' +
      'This tool only creates new skills; it never changes or overwrites existing ones. ' +
      'If the name already exists, the call fails and you should choose another name. ' +
      'To change an existing skill, edit its Markdown file with edit_file, or use write_file only when you mean to replace the whole file.',
    shortDescription: 'Create a new skill',
  },
] as const satisfies readonly ToolEntry[];
