/*
 * Wires a host's services into the set of bridges through which gateway methods reach them. One
 * publish function over the gateway and one LiveSettings over the settings store and the agent are
 * made first and shared by the bridges that need them. Bridges that rest on an optional service
 * are left out whole when it is absent, so the result tells by its keys what the host offers.
 */
import type { RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import type { FileCommandPolicyStore } from '../../../command-policy/FileCommandPolicyStore.ts';
import type { McpRuntimeCore } from '../../../mcp/McpRuntimeCore.ts';
import type { ProfileMemory } from '../../../memory/ProfileMemory.ts';
import type { FileSkillStore } from '../../../skills/FileSkillStore.ts';
import type { ImageAttachmentService } from '../../AgentHelper/input/ImageAttachmentService.ts';
import type { AgentService_v2 } from '../../agent/AgentService_v2.ts';
import type { FileSystemService } from '../../files/FileSystemService.ts';
import type { FileTransferService } from '../../files/FileTransferService.ts';
import type { HistorySqliteStore } from '../../history/HistorySqliteStore.ts';
import type { UIHistoryService } from '../../history/UIHistoryService.ts';
import type { ModelCapabilityService } from '../../models/ModelCapabilityService.ts';
import type { TerminalCommandDraftService } from '../../models/TerminalCommandDraftService.ts';
import type { AgentSettingProfileService } from '../../settings/AgentSettingProfileService.ts';
import type { SettingsBackupService } from '../../settings/SettingsBackupService.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import type { GatewayService } from '../GatewayService.ts';
import {
  createAgentSettingsBridge,
  createLiveSettings,
  createMemoryBridge,
  createProfileBridge,
  createSettingsBridge,
  createSkillBridge,
  createToolsBridge,
} from './configurationBridges.ts';
import { createAgentBridge } from './createAgentBridge.ts';
import { createFilesystemBridge } from './createFilesystemBridge.ts';
import { createHistoryBridge } from './createHistoryBridge.ts';
import { createTerminalBridge } from './createTerminalBridge.ts';
import type { ServiceBridges } from './serviceBridges.ts';

/** The services of a host; remote clients cannot use what rests on an absent one. */
export interface BridgedServices {
  gatewayService: GatewayService;
  agentService: AgentService_v2;
  terminalService: TerminalService;
  terminalCommandDraftService: TerminalCommandDraftService;
  uiHistoryService: UIHistoryService;
  /**
   * Described by shape and not by class, since createLiveSettings needs just these two methods.
   */
  settingsService: { getSettings(): BackendSettings; setSettings(patch: SettingsPatch): void };
  modelCapabilityService: ModelCapabilityService;
  agentSettingProfileService: AgentSettingProfileService;
  skillService: FileSkillStore;
  memoryService: ProfileMemory;
  mcpToolService: McpRuntimeCore;
  commandPolicyService: FileCommandPolicyStore;
  /**
   * The services from here on may be absent. Files and transfers count only as a pair, and
   * settingsBackups decides over some methods of the settings bridge, not over the bridge itself.
   */
  imageAttachmentService?: ImageAttachmentService;
  fileSystemService?: FileSystemService;
  fileTransferService?: FileTransferService;
  historyStore?: HistorySqliteStore;
  settingsBackups?: SettingsBackupService;
}

/** Offers a host's services to the gateway's methods. */
export function createServiceBridges(services: BridgedServices): ServiceBridges {
  const {
    gatewayService: gateway,
    agentService: agent,
    commandPolicyService: policy,
    imageAttachmentService: images,
    fileSystemService: files,
    fileTransferService: transfers,
    historyStore,
  } = services;
  // Bridges get this function instead of the gateway, so they can send pushes without depending on
  // the rest of it. The arrow also keeps broadcastRaw bound to its gateway.
  const publish: RawEventPublisher = (channel, data) => gateway.broadcastRaw(channel, data);
  // The profile, skill, settings and tools bridges must share this object. A bridge that wrote to
  // settingsService directly would store its change without telling the agent.
  const settings = createLiveSettings(services.settingsService, agent);
  // In the spreads below, an absent service gives undefined, and spreading that adds no key. A
  // host with a file service but no transfer service therefore has no filesystemBridge. The
  // terminal bridge is made in any case and gets historyStore even when that is undefined.
  return {
    terminalBridge: createTerminalBridge(
      services.terminalService,
      services.terminalCommandDraftService,
      historyStore,
    ),
    profileBridge: createProfileBridge(settings, services.modelCapabilityService),
    agentBridge: createAgentBridge(gateway, agent, services.uiHistoryService),
    skillBridge: createSkillBridge(services.skillService, settings, publish),
    memoryBridge: createMemoryBridge(services.memoryService, settings, publish),
    agentSettingsBridge: createAgentSettingsBridge(services.agentSettingProfileService, publish),
    settingsBridge: createSettingsBridge(settings, services.settingsBackups),
    toolsBridge: createToolsBridge(services.mcpToolService, settings, publish, () => agent.listPluginTools()),
    commandPolicyBridge: {
      // Hands the calls to the policy store and returns its answers. Unlike the skill and tools
      // bridges, this one gets no publish function, so it sends no push of its own.
      getLists: () => policy.getLists(),
      addRule: (listName, rule) => policy.addRule(listName, rule),
      deleteRule: (listName, rule) => policy.deleteRule(listName, rule),
    },
    ...(images && {
      systemBridge: { saveImageAttachment: (payload) => images.saveImageAttachment(payload) },
    }),
    ...(files && transfers && { filesystemBridge: createFilesystemBridge(files, transfers) }),
    ...(historyStore && { historyBridge: createHistoryBridge(historyStore) }),
  };
}
