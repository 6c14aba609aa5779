/*
 * Adapts the services for settings, models, skills, tools and memory to the bridges that gateway
 * methods call. Settings changes go through one LiveSettings object, which writes the store, reads
 * the document back and hands it to the agent before it answers. Summaries for clients are then
 * built from that returned document and published where other clients need to hear of them. An
 * error thrown by a service goes to the caller before anything is published.
 */
import type { RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import type { AgentSettingResult } from '@tovrel/shared/settings/agentSettingResult.ts';
import { describeUnreadable } from '@tovrel/shared/settings/inForce.ts';
import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { McpRuntimeCore } from '../../../mcp/McpRuntimeCore.ts';
import { searchMemory } from '../../../memory/memoryEntries.ts';
import type { ProfileMemory } from '../../../memory/ProfileMemory.ts';
import type { FileSkillStore } from '../../../skills/FileSkillStore.ts';
import type { ModelCapabilityService } from '../../models/ModelCapabilityService.ts';
import type { AgentSettingProfileService } from '../../settings/AgentSettingProfileService.ts';
import type { SettingsBackupService } from '../../settings/SettingsBackupService.ts';
import { buildBuiltInToolStatusSummary, buildSkillStatusSummary } from '../toolingSummary.ts';
import type {
  AgentSettingsBridge,
  MemoryBridge,
  ModelProfileSummary,
  ProfileBridge,
  SettingsBridge,
  SkillBridge,
  ToolsBridge,
} from './serviceBridges.ts';

/** The settings of the host, whose changes the agent takes up at once. */
export interface LiveSettings {
  getSettings(): BackendSettings;
  /** Answers the document after the change. */
  changeSettings(patch: SettingsPatch): BackendSettings;
}

export function createLiveSettings(
  settings: { getSettings(): BackendSettings; setSettings(patch: SettingsPatch): void },
  agent: { updateSettings(settings: BackendSettings): void },
): LiveSettings {
  return {
    getSettings: () => settings.getSettings(),
    changeSettings(patch) {
      // The order matters: a write that throws leaves here before the agent hears of the change,
      // so both keep the old settings. The document is then read back, because the patch holds
      // just the changed parts while the agent takes the whole.
      settings.setSettings(patch);
      const changed = settings.getSettings();
      agent.updateSettings(changed);
      return changed;
    },
  };
}

/** Without backups, as on a desktop host, remote clients have no access to the settings file. */
export function createSettingsBridge(
  settings: LiveSettings,
  backups?: SettingsBackupService,
): Partial<SettingsBridge> {
  return {
    getSettings: () => settings.getSettings(),
    setSettings(patch) {
      // Tests for the key and not its value, so { gateway: { ws: undefined } } is refused too,
      // before anything is stored. Patches with other gateway keys go on.
      if (isPlainObject(patch.gateway) && 'ws' in patch.gateway) {
        throw new Error('settings.gateway.ws is not configurable via websocket RPC.');
      }
      return settings.changeSettings(patch);
    },
    ...(backups && {
      // Spreading undefined adds no keys, so without backups these four methods are absent instead
      // of present and failing.
      listBackups: () => backups.list(),
      restoreBackup: (name) => backups.restore(name),
      export: () => backups.export(),
      import: (content) => backups.import(content),
    }),
  };
}

export function createProfileBridge(
  settings: LiveSettings,
  modelCapabilities: ModelCapabilityService,
): ProfileBridge {
  return {
    getProfiles: () => summarizeModelProfiles(settings.getSettings()),
    setActiveProfile(profileId) {
      const { profiles } = settings.getSettings().models;
      // Checked before the change, so an unknown id is never written as the active profile.
      if (!profiles.some(({ id }) => id === profileId)) throw new Error(`Profile not found: ${profileId}`);
      return summarizeModelProfiles(settings.changeSettings({ models: { activeProfileId: profileId } }));
    },
    // The defaults stand first, so a field that the client sends replaces its default. Input that
    // is no plain object adds nothing, and the defaults alone are probed.
    probeModel: (model) =>
      modelCapabilities.probe({ model: '', apiKey: '', ...(isPlainObject(model) && model) }),
  };
}

/**
 * Joins each profile with its model through a map from model id to model name. Fields are picked
 * by name, so whatever else a profile or model item holds stays out of the answer.
 */
function summarizeModelProfiles({ models }: BackendSettings): ModelProfileSummary {
  const modelNames = new Map(models.items.map(({ id, model }) => [id, model]));
  return {
    activeProfileId: models.activeProfileId,
    profiles: models.profiles.map(({ id, name, globalModelId }) => {
      const modelName = modelNames.get(globalModelId);
      // A profile whose globalModelId matches no item is still listed, but without the modelName
      // key.
      return { id, name, globalModelId, ...(modelName !== undefined && { modelName }) };
    }),
  };
}

export function createSkillBridge(
  skills: FileSkillStore,
  settings: LiveSettings,
  publish: RawEventPublisher,
): SkillBridge {
  return {
    reload: () => skills.reload(),
    getAll: () => skills.getAll(),
    getEnabled: () => skills.getEnabledSkills(),
    create: () => skills.createSkillFromTemplate(),
    // Answers the list as it stands after the deletion, which therefore has to finish first.
    async delete(fileName) {
      await skills.deleteSkillFile(fileName);
      return skills.getAll();
    },
    listSkills: async () =>
      buildSkillStatusSummary(await skills.getAll(), settings.getSettings().tools.skills),
    async setSkillEnabled(name, enabled) {
      // The patch names one skill, while the statuses come from tools.skills of the document after
      // the change. The caller gets the same list that is published.
      const { tools } = settings.changeSettings({ tools: { skills: { [name]: enabled } } });
      const statuses = buildSkillStatusSummary(await skills.getAll(), tools.skills);
      publish('skills:updated', statuses);
      return statuses;
    },
  };
}

export function createToolsBridge(
  mcpTools: McpRuntimeCore,
  settings: LiveSettings,
  publish: RawEventPublisher,
  listPluginTools?: () => unknown[],
): Omit<ToolsBridge, 'getPlugins'> & Partial<ToolsBridge> {
  return {
    async reloadMcp() {
      // The reload has to finish before file.unreadable is looked at, so that the check speaks of
      // the file as just read.
      const servers = await mcpTools.reloadAll();
      // Whoever has just edited the file would take the empty list for what it says.
      if (mcpTools.file.unreadable) throw new Error(describeUnreadable(mcpTools.file.unreadable));
      return servers;
    },
    getMcp: () => mcpTools.getSummaries(),
    setMcpEnabled: (name, enabled) => mcpTools.setServerEnabled(name, enabled),
    getBuiltIn: () => buildBuiltInToolStatusSummary(settings.getSettings().tools.builtIn),
    setBuiltInEnabled(name, enabled) {
      const { tools } = settings.changeSettings({ tools: { builtIn: { [name]: enabled } } });
      const statuses = buildBuiltInToolStatusSummary(tools.builtIn);
      publish('tools:builtInUpdated', statuses);
      return statuses;
    },
    ...(listPluginTools && { getPlugins: listPluginTools }),
  };
}

/** Works on the memory of the active agent-setting profile. */
export function createMemoryBridge(
  memory: ProfileMemory,
  settings: Pick<LiveSettings, 'getSettings'>,
  publish: RawEventPublisher,
): MemoryBridge {
  // A function and not a value, so each call looks up the profile that is active at that moment
  // and a switch needs no new bridge.
  const activeProfileId = () => settings.getSettings().agentSettings.activeProfileId;
  return {
    get: () => memory.getMemorySnapshot(activeProfileId()),
    async setContent(content, shown) {
      // The profile id is taken when the write starts, so a switch while it runs does not redirect
      // it. The push follows only a write that succeeded.
      const snapshot = await memory.writeMemory(content, activeProfileId(), shown);
      publish('memory:updated', snapshot);
      return snapshot;
    },
    search: async (query, limit) => searchMemory(await memory.readMemory(activeProfileId()), query, limit),
    async append(note) {
      const snapshot = await memory.appendNote(note, activeProfileId());
      publish('memory:updated', snapshot);
      return snapshot;
    },
  };
}

export function createAgentSettingsBridge(
  profiles: AgentSettingProfileService,
  publish: RawEventPublisher,
): AgentSettingsBridge {
  // Takes the promise of a change already under way and publishes once it is fulfilled. A rejected
  // change goes to the caller and sends no push.
  const broadcast = async (change: Promise<AgentSettingResult>) => {
    const result = await change;
    broadcastAgentSettingResult(result, publish);
    return result;
  };
  return {
    get: () => profiles.getState(),
    saveCurrent: () => broadcast(profiles.saveCurrent()),
    apply: (profileId) => broadcast(profiles.apply(profileId)),
    overwrite: (profileId) => broadcast(profiles.overwrite(profileId)),
    delete: (profileId) => broadcast(profiles.delete(profileId)),
  };
}

/** Tells every client what a change of the agent's configuration has changed for it. */
export function broadcastAgentSettingResult(result: AgentSettingResult, publish: RawEventPublisher): void {
  // The last three channels are also used by the bridges above for single changes, so a payload
  // whose shape changes here must change there too.
  publish('settings:updated', result.settings);
  publish('settings:commandPolicyListsUpdated', result.commandPolicyLists);
  publish('tools:mcpUpdated', result.mcpTools);
  publish('tools:builtInUpdated', result.builtInTools);
  publish('skills:updated', result.skills);
  publish('memory:updated', result.memory);
}
