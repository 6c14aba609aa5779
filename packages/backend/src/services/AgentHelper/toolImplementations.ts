import type { FileMutationToolName } from '@tovrel/shared/tools/toolCapabilities.ts';
import type { BuiltInToolName } from './catalogue/builtInToolInfo.ts';
import { automationTools } from './tools/tables/automation.ts';
import { observabilityTools } from './tools/tables/observability.ts';
import { operationsTools } from './tools/tables/operations.ts';
import type { BuiltInTool } from './tools/tables/ToolTable.ts';
import { terminalTools } from './tools/tables/terminals.ts';

/** These run in steps of their own. */
type StepToolName = FileMutationToolName | 'exec_command' | 'read_file' | 'skill' | 'create_skill';

/** How the other tools of the catalogue are carried out, by the name that the model calls. */
export const toolImplementations: Readonly<Record<string, BuiltInTool>> = {
  ...terminalTools,
  ...automationTools,
  ...operationsTools,
  ...observabilityTools,
} satisfies Record<Exclude<BuiltInToolName, StepToolName>, BuiltInTool>;
