export const SKILL_DESCRIPTION =
  'Load a skill to get detailed instructions for a specific task. Skills provide specialized knowledge, step-by-step guidance, and may include supporting files (scripts, references).';

export const CREATE_SKILL_DESCRIPTION =
  'Create a new skill in Korvash skills. ' +
  'This tool only creates new skills; it never changes or overwrites existing ones. ' +
  'If the name already exists, the call fails and you should choose another name. ' +
  'To change an existing skill, edit its Markdown file with edit_file, or use write_file only when you mean to replace the whole file.';
