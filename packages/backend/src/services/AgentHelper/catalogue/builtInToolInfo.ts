import { automationTools } from './automationTools.ts';
import { connectionTools } from './connectionTools.ts';
import { fileTools } from './fileTools.ts';
import { fleetTools } from './fleetTools.ts';
import { observabilityTools } from './observabilityTools.ts';
import { operationsTools } from './operationsTools.ts';
import { recordTools } from './recordTools.ts';
import type { ToolEntry } from './ToolEntry.ts';
import { terminalTools } from './terminalTools.ts';
import { waitingTools } from './waitingTools.ts';

const CATALOGUE = [
  ...terminalTools,
  ...fileTools,
  ...waitingTools,
  ...connectionTools,
  ...recordTools,
  ...fleetTools,
  ...automationTools,
  ...observabilityTools,
  ...operationsTools,
] as const;

export type BuiltInToolName = (typeof CATALOGUE)[number]['name'];

/** Every built-in tool that the user can switch, in the order in which the settings list them. */
export const BUILTIN_TOOL_INFO: readonly ToolEntry[] = CATALOGUE;

/** The tools without which nothing can be done in terminals, with files or on hosts. */
export const WORKING_TOOLS: ReadonlySet<string> = new Set(
  [...terminalTools, ...fileTools, ...waitingTools, ...connectionTools].map(({ name }) => name),
);

const BY_NAME: ReadonlyMap<string, ToolEntry> = new Map(BUILTIN_TOOL_INFO.map((tool) => [tool.name, tool]));

/** The entry of whatever name a model calls; nothing when it is none of a built-in tool. */
export function findBuiltInTool(toolName: BuiltInToolName): ToolEntry;
export function findBuiltInTool(toolName: string): ToolEntry | undefined;
export function findBuiltInTool(toolName: string): ToolEntry | undefined {
  return BY_NAME.get(toolName);
}
