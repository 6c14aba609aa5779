import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { LEGACY_CREATE_OR_EDIT_TOOL_NAME } from '@tovrel/shared/tools/toolCapabilities.ts';
import type { z } from 'zod';
import { BUILTIN_TOOL_INFO } from './catalogue/builtInToolInfo.ts';
import { toolImplementations } from './toolImplementations.ts';
import { editFileSchema, writeFileSchema } from './tools/editTools.ts';
import { readFileSchema } from './tools/readFile.ts';
import { buildSkillToolDescription, createSkillSchema, skillToolSchema } from './tools/skillTools.ts';
import { execCommandSchema } from './tools/terminalTools.ts';
import type { ReadFileSupport } from './utils/client/modelConfig.ts';
import { toParameters } from './utils/functionTool.ts';

/** The tools in the order in which the model reads of them. The one that is carried out but no longer offered is missing. */
const MODEL_TOOLS = BUILTIN_TOOL_INFO.filter(({ name }) => name !== LEGACY_CREATE_OR_EDIT_TOOL_NAME);
for (const tool of MODEL_TOOLS.filter(({ readAfter }) => readAfter)) {
  MODEL_TOOLS.splice(MODEL_TOOLS.indexOf(tool), 1);
  MODEL_TOOLS.splice(MODEL_TOOLS.findIndex(({ name }) => name === tool.readAfter) + 1, 0, tool);
}

/** The tools that the runtime runs in steps of their own. */
const STEP_SCHEMAS: Record<string, z.ZodType> = {
  exec_command: execCommandSchema,
  read_file: readFileSchema,
  write_file: writeFileSchema,
  edit_file: editFileSchema,
  skill: skillToolSchema,
  create_skill: createSkillSchema,
};

/** The built-in tools in function-calling form. Every call answers new records, so the caller may change them. */
export function buildToolsForModel(readFileSupport: ReadFileSupport): FunctionTool[] {
  const descriptions: Record<string, string> = {
    read_file: buildReadFileDescription(readFileSupport),
    // Holds the place of the skills that are enabled when the model is asked.
    skill: buildSkillToolDescription(),
  };
  return MODEL_TOOLS.map(({ name, ...tool }) => {
    const schema = STEP_SCHEMAS[name] ?? toolImplementations[name]!.schema;
    const description = descriptions[name] ?? tool.description;
    return { type: 'function', function: { name, description, parameters: toParameters(schema) } };
  });
}

export function buildReadFileDescription({ image }: ReadFileSupport): string {
  return [
    'Prefer this tool for reading files; turn to other means only for a file that it cannot read.',
    'Read large files in chunks with `offset` and `limit`.',
    'Each line comes behind its number and "| ", as in "00012| text", which are no part of the file: leave them out of what you quote for `edit_file`.',
    'The tool reads a file from a specific terminal tab. It supports every common text file, and:',
    'PDF: Supported',
    `Image: ${image ? 'Supported PNG/JPG/JPEG/GIF/WEBP' : 'Not supported'}`,
  ].join('\n');
}
