import { isBuiltInToolEnabled } from '@tovrel/shared/tools/toolCapabilities.ts';

/** A tool definition in the function format, or any other record that names its tool. */
type NamedTool = { function: { name?: string } } | { name?: string };

function toolName(tool: NamedTool): string {
  return ('function' in tool ? tool.function.name : tool.name) ?? '';
}

export function getEnabledBuiltInTools<T extends NamedTool>(
  allTools: readonly T[],
  enabledMap: Readonly<Record<string, boolean>> | undefined,
): T[] {
  return allTools.filter((tool) => toolName(tool) !== '' && isBuiltInToolEnabled(toolName(tool), enabledMap));
}

/** Keeps the first tool of each name: providers refuse a request in which a name stands twice. */
export function dedupeToolsByName<T extends NamedTool>(tools: readonly T[]): T[] {
  const names = new Set(['']);
  return tools.filter((tool) => {
    const name = toolName(tool);
    if (names.has(name)) return false;
    names.add(name);
    return true;
  });
}
