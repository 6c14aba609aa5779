import { recallForPrompt } from '../../../memory/recallForPrompt.ts';
import { GLOBAL_MEMORY_TAG } from '../messageTags.ts';

export interface MemoryPromptInput {
  memoryFilePath: string;
  memoryContent?: string;
  /** The request as typed: what a long memory is searched for. */
  userInput: string;
}

/** Shows the model its memory file: whole, or the entries that matter for the request. */
export function buildMemoryPromptBlock({
  memoryFilePath,
  memoryContent,
  userInput,
}: MemoryPromptInput): string {
  const content = (memoryContent ?? '').replaceAll('\r\n', '\n');
  const recalled = recallForPrompt(content, { query: userInput });
  const isShortened = recalled.length < content.length;
  return [
    GLOBAL_MEMORY_TAG.trimEnd(),
    `Memory file absolute path: ${memoryFilePath}`,
    'To add or change memory, edit exactly this file with `edit_file`; use `write_file` only to replace the whole file.',
    'To read memory again later, use `read_file` at exactly this path.',
    isShortened
      ? '(Memory file is large — only the most relevant entries are shown below; read the full file with read_file if needed.)'
      : '',
    '',
    isShortened ? '# Relevant MEMORY.md entries' : '# Full MEMORY.md Content',
    recalled,
  ].join('\n');
}
