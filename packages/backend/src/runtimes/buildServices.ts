import { join } from 'node:path';
import { NodeAccessTokenService } from '../adapters/node/NodeAccessTokenService.ts';
import { NodeCommandPolicyService } from '../adapters/node/NodeCommandPolicyService.ts';
import { NodeMcpToolService } from '../adapters/node/NodeMcpToolService.ts';
import { NodeMemoryService } from '../adapters/node/NodeMemoryService.ts';
import { NodeSettingsService } from '../adapters/node/NodeSettingsService.ts';
import { NodeSkillService } from '../adapters/node/NodeSkillService.ts';
import { ImageAttachmentService } from '../services/AgentHelper/input/ImageAttachmentService.ts';
import { AgentService_v2 } from '../services/agent/AgentService_v2.ts';
import { FileSystemService } from '../services/files/FileSystemService.ts';
import { FileTransferService } from '../services/files/FileTransferService.ts';
import { GatewayService } from '../services/Gateway/GatewayService.ts';
import { ChatHistoryService } from '../services/history/ChatHistoryService.ts';
import { HistorySqliteStore } from '../services/history/HistorySqliteStore.ts';
import { UIHistoryService } from '../services/history/UIHistoryService.ts';
import { ModelCapabilityService } from '../services/models/ModelCapabilityService.ts';
import { TerminalCommandDraftService } from '../services/models/TerminalCommandDraftService.ts';
import { ResourceMonitorService } from '../services/monitor/ResourceMonitorService.ts';
import { AgentSettingProfileService } from '../services/settings/AgentSettingProfileService.ts';
import { KnownHosts } from '../services/ssh/connection/KnownHosts.ts';
import { SSHBackend } from '../services/ssh/SSHBackend.ts';
import { TerminalService } from '../services/terminal/TerminalService.ts';
import { TerminalStateStore } from '../services/terminal/tabs/TerminalStateStore.ts';

export type KorBackendServices = ReturnType<typeof buildServices>;

/** Builds every service of the server once and wires them to each other; nothing runs yet. */
export function buildServices(dataDir: string) {
  const settingsService = new NodeSettingsService(dataDir);
  const commandPolicyService = new NodeCommandPolicyService(dataDir);
  const mcpToolService = new NodeMcpToolService(dataDir);
  const skillService = new NodeSkillService(dataDir, settingsService);
  const memoryService = new NodeMemoryService(dataDir);
  const accessTokenService = new NodeAccessTokenService(dataDir);
  const modelCapabilityService = new ModelCapabilityService();
  const imageAttachmentService = new ImageAttachmentService(dataDir);
  const terminalService = new TerminalService({
    terminalStateStore: new TerminalStateStore(join(dataDir, 'terminal-tabs-state.json')),
    backends: { ssh: new SSHBackend({ knownHosts: new KnownHosts(join(dataDir, 'ssh-known-hosts.json')) }) },
  });
  const fileSystemService = new FileSystemService(terminalService);
  const fileTransferService = new FileTransferService(fileSystemService, terminalService);
  const historyStore = new HistorySqliteStore();
  const uiHistoryService = new UIHistoryService({ store: historyStore });
  const chatHistoryService = new ChatHistoryService({ store: historyStore });

  const agentService = new AgentService_v2(
    terminalService,
    commandPolicyService,
    mcpToolService,
    skillService,
    memoryService,
    uiHistoryService,
    chatHistoryService,
    imageAttachmentService,
    fileTransferService,
  );
  const agentSettingProfileService = new AgentSettingProfileService({
    settingsService,
    commandPolicyService,
    mcpToolService,
    skillService,
    memoryService,
    onSettingsChanged: (settings) => agentService.updateSettings(settings),
  });
  settingsService.onDidChange(() => void agentSettingProfileService.autoSaveActiveProfile());

  const gatewayService = new GatewayService(
    terminalService,
    agentService,
    uiHistoryService,
    commandPolicyService,
    settingsService,
    mcpToolService,
  );
  fileTransferService.setRawEventPublisher((channel, data) => gatewayService.broadcastRaw(channel, data));
  const terminalCommandDraftService = new TerminalCommandDraftService(terminalService, settingsService);

  return {
    settingsService,
    commandPolicyService,
    mcpToolService,
    skillService,
    memoryService,
    accessTokenService,
    modelCapabilityService,
    imageAttachmentService,
    terminalService,
    fileSystemService,
    fileTransferService,
    historyStore,
    uiHistoryService,
    chatHistoryService,
    agentService,
    agentSettingProfileService,
    gatewayService,
    terminalCommandDraftService,
    resourceMonitorService: new ResourceMonitorService(terminalService),
  };
}
