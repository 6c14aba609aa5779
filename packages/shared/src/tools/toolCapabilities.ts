export const WRITE_FILE_TOOL_NAME = 'write_file';
export const EDIT_FILE_TOOL_NAME = 'edit_file';
/** The former combined tool: no longer offered, still carried out when a model calls it. */
export const LEGACY_CREATE_OR_EDIT_TOOL_NAME = 'create_or_edit';
/** The one switch over every tool that changes files. */
export const FILE_MUTATION_CAPABILITY_NAME = 'create_or_edit';

export type FileMutationToolName =
  typeof WRITE_FILE_TOOL_NAME | typeof EDIT_FILE_TOOL_NAME | typeof LEGACY_CREATE_OR_EDIT_TOOL_NAME;

const FILE_MUTATION_TOOL_NAMES: ReadonlySet<string> = new Set<FileMutationToolName>([
  WRITE_FILE_TOOL_NAME,
  EDIT_FILE_TOOL_NAME,
  LEGACY_CREATE_OR_EDIT_TOOL_NAME,
]);

export function isFileMutationToolName(toolName: string): toolName is FileMutationToolName {
  return FILE_MUTATION_TOOL_NAMES.has(toolName);
}

/** The name under which the settings hold a tool's switch. */
export function resolveBuiltInToolCapabilityName(toolName: string): string {
  return isFileMutationToolName(toolName) ? FILE_MUTATION_CAPABILITY_NAME : toolName;
}

/** Only an explicit false switches a tool off. */
export function isBuiltInToolEnabled(
  toolName: string,
  switches: Readonly<Record<string, boolean>> | undefined,
): boolean {
  return switches?.[resolveBuiltInToolCapabilityName(toolName)] !== false;
}
