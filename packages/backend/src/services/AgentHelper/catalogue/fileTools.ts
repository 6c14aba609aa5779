export const READ_FILE_DESCRIPTION =
  'Read a file from a specific terminal tab. ' +
  'If the tab is disconnected or not ready, the tool returns an explicit terminal_status instead of a raw backend session error.';

/** What the settings show for the switch over both file tools; no model ever reads it. */
export const CREATE_OR_EDIT_DESCRIPTION = [
  'File creation and editing: the agent may use write_file to create or overwrite whole files and edit_file to replace exact strings in files.',
  'This is a permission setting for the user, not a tool name that the model sees.',
].join('\n');

const UNAVAILABLE_TAB_RULE =
  'If the target tab is disconnected or not ready, the tool returns an explicit terminal_status and changes no file.';
const PATH_RULE =
  '- Use absolute paths when possible; relative paths resolve from the working directory of the terminal tab.';

export const WRITE_FILE_TOOL_DESCRIPTION = [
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
].join('\n');

export const EDIT_FILE_TOOL_DESCRIPTION = [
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
].join('\n');
