/*
 * Wires up the stores that an agent works with. The skills folder and mcp.json lie in the
 * user-data directory, while command policy, memory and access tokens get the store directory.
 * Several stores receive functions instead of values, so that a path, a setting or the template is
 * looked up when the store asks for it.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { NodeAccessTokenService } from '@tovrel/backend/adapters/node/NodeAccessTokenService.ts';
import { commandPolicyOptions } from '@tovrel/backend/command-policy/commandPolicyOptions.ts';
import { FileCommandPolicyStore } from '@tovrel/backend/command-policy/FileCommandPolicyStore.ts';
import { McpRuntimeCore } from '@tovrel/backend/mcp/McpRuntimeCore.ts';
import { ProfileMemory } from '@tovrel/backend/memory/ProfileMemory.ts';
import { FileSkillStore } from '@tovrel/backend/skills/FileSkillStore.ts';
import { resolveDefaultSkillScanRoots } from '@tovrel/backend/skills/scanRoots.ts';
import { parseJsonFile } from '@tovrel/backend/util/disk/parseJsonFile.ts';
import type { OpenPath } from '@tovrel/backend/util/disk/requireOpenPath.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { APP_DIR } from '../shell/application.ts';
import type { SettingsService } from './SettingsService.ts';

interface Places {
  userDataDir: string;
  storeDir: string;
  settingsService: SettingsService;
  shell: { openPath: OpenPath };
}

/**
 * Derived from the function, so a store added to the returned object appears in the type by
 * itself.
 */
export type AgentStores = ReturnType<typeof openAgentStores>;

/** The stores that every host has, at the desktop's places and with files that open in the user's own programs. */
export function openAgentStores({ userDataDir, storeDir, settingsService, shell: { openPath } }: Places) {
  const primaryRoot = join(userDataDir, 'skills');
  return {
    settingsService,
    commandPolicyService: new FileCommandPolicyStore(commandPolicyOptions('desktop', storeDir)),
    mcpToolService: new McpRuntimeCore({
      getConfigPath: () => join(userDataDir, 'mcp.json'),
      openPath,
      readTemplateConfig,
    }),
    skillService: new FileSkillStore({
      getPrimaryRoot: () => primaryRoot,
      getScanRoots: () => resolveDefaultSkillScanRoots({ primaryRoot }),
      // The settings are asked at every call. A map taken once at this point would miss skills
      // that are switched on or off later.
      getSkillEnabledMap: () => settingsService.getSettings().tools.skills,
      openPath,
    }),
    memoryService: new ProfileMemory(() => storeDir),
    accessTokenService: new NodeAccessTokenService(storeDir),
  };
}

/** Whoever distributes the application may put the servers that a new user starts with into its folder. */
async function readTemplateConfig(): Promise<PlainObject | undefined> {
  // The template is optional: a file that is absent, unreadable or not parseable ends as undefined
  // instead of a rejection.
  const template = await readFile(join(APP_DIR, 'mcp.json'), 'utf8')
    .then(parseJsonFile)
    .catch(() => undefined);
  // Valid JSON can still be an array, a number or null, and none of these may pass as a
  // configuration.
  return isPlainObject(template) ? template : undefined;
}
