/*
 * Groups the stores a host hands over as one object: settings, command policy, MCP core, skills,
 * memory and access-token check. Every field is required, so a host that lacks one does not
 * type-check as a whole.
 */
import type { FileCommandPolicyStore } from '../command-policy/FileCommandPolicyStore.ts';
import type { McpRuntimeCore } from '../mcp/McpRuntimeCore.ts';
import type { ProfileMemory } from '../memory/ProfileMemory.ts';
import type { AccessTokenAuth } from '../services/Gateway/websocket/ClientAdmission.ts';
import type { SettingsStore } from '../services/settings/SettingsStore.ts';
import type { FileSkillStore } from '../skills/FileSkillStore.ts';

/** What each host keeps in its own way. */
export interface HostStores {
  settingsService: SettingsStore;
  commandPolicyService: FileCommandPolicyStore;
  mcpToolService: McpRuntimeCore;
  skillService: FileSkillStore;
  memoryService: ProfileMemory;
  accessTokenService: AccessTokenAuth;
}
