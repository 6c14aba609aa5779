import type { CommandPolicyLists } from '../tools/commandPolicy.ts';
import type { McpServerSummary } from '../tools/mcpServers.ts';
import type { MemorySnapshot } from '../tools/memory.ts';
import type { AgentSettingState, BackendSettings } from './settings.ts';

/** A skill as the settings view shows it. */
export interface SkillStatus {
  name: string;
  description: string;
  enabled: boolean;
}

/** A built-in tool as the settings view shows it. */
export interface BuiltInToolStatus {
  name: string;
  description: string;
  enabled: boolean;
  experimental?: true;
}

/** Everything that a client refreshes after a slot was saved, overwritten, applied or deleted. */
export interface AgentSettingResult {
  settings: BackendSettings;
  agentSettings: AgentSettingState;
  commandPolicyLists: CommandPolicyLists;
  mcpTools: McpServerSummary[];
  builtInTools: BuiltInToolStatus[];
  skills: SkillStatus[];
  memory: MemorySnapshot;
  warnings: string[];
}

export interface PluginToolInfo {
  name: string;
  description: string;
  plugin: string;
}

/** A plugin's tool as the settings view shows it; it has no switch of its own. */
export interface PluginToolStatus extends PluginToolInfo {
  enabled: true;
}
