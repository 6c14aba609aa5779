/*
 * Answers the requests about tools, skills, memory and agent setting profiles. Most go through
 * bridges that are built once, when the handlers are, and that share the same publish function.
 * Opening a file or folder for the user bypasses the bridges' own operations and goes to a service
 * or the shell.
 */
import {
  createAgentSettingsBridge,
  createMemoryBridge,
  createSkillBridge,
  createToolsBridge,
} from '@tovrel/backend/services/Gateway/bridges/configurationBridges.ts';
import type { ToolingRequests } from '@tovrel/shared/desktop/tooling.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import type { RequestContext } from './Collaborators.ts';

/**
 * The memory handlers do a little more than forward. Content that is null or undefined is stored
 * as an empty string, where String alone would write the word "null" or "undefined". Opening the
 * memory file first asks the bridge for the memory, since the path comes with that answer.
 */
export function toolingRequests(context: RequestContext): RequestHandlers<keyof ToolingRequests> {
  const { shell, settings, publish, agentService, mcpToolService, skillService } = context;
  // The bridges for tools, skills and memory get the live settings as well as publish; the one for
  // profiles gets publish alone.
  const tools = createToolsBridge(mcpToolService, settings, publish);
  const skills = createSkillBridge(skillService, settings, publish);
  const memory = createMemoryBridge(context.memoryService, settings, publish);
  const profiles = createAgentSettingsBridge(context.agentSettingProfileService, publish);
  // Plugin tools come from the agent service, while the built-in and MCP ones are asked of the
  // tools bridge.
  return {
    'tools:openMcpConfig': () => mcpToolService.openConfigFile(),
    'tools:reloadMcp': () => tools.reloadMcp(),
    'tools:getMcp': () => tools.getMcp(),
    'tools:setMcpEnabled': (_page, name, enabled) => tools.setMcpEnabled(name, enabled),
    'tools:getBuiltIn': () => tools.getBuiltIn(),
    'tools:setBuiltInEnabled': (_page, name, enabled) => tools.setBuiltInEnabled(name, enabled),
    'tools:getPlugins': () => agentService.listPluginTools(),

    'skills:openFolder': () => skillService.openSkillsFolder(),
    'skills:openFile': (_page, fileName) => skillService.openSkillFile(fileName),
    'skills:reload': () => skills.reload(),
    'skills:getAll': () => skills.getAll(),
    'skills:getEnabled': () => skills.getEnabled(),
    'skills:create': () => skills.create(),
    'skills:delete': (_page, fileName) => skills.delete(fileName),
    'skills:setEnabled': (_page, name, enabled) => skills.setSkillEnabled(name, enabled),

    'memory:get': () => memory.get(),
    'memory:setContent': (_page, content, shown) => memory.setContent(String(content ?? ''), shown),
    'memory:openFile': async () => shell.openPath((await memory.get()).filePath),

    'agentSettings:get': () => profiles.get(),
    'agentSettings:saveCurrent': () => profiles.saveCurrent(),
    'agentSettings:apply': (_page, profileId) => profiles.apply(profileId),
    'agentSettings:overwrite': (_page, profileId) => profiles.overwrite(profileId),
    'agentSettings:delete': (_page, profileId) => profiles.delete(profileId),
  };
}
