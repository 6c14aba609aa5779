import { join } from 'node:path';
import { NodeAccessTokenService } from '@tovrel/backend/adapters/node/NodeAccessTokenService.ts';
import { NodeCommandPolicyService } from '@tovrel/backend/adapters/node/NodeCommandPolicyService.ts';
import { NodeMcpToolService } from '@tovrel/backend/adapters/node/NodeMcpToolService.ts';
import { NodeMemoryService } from '@tovrel/backend/adapters/node/NodeMemoryService.ts';
import { NodeSettingsService } from '@tovrel/backend/adapters/node/NodeSettingsService.ts';
import { NodeSkillService } from '@tovrel/backend/adapters/node/NodeSkillService.ts';
import { AgentService_v2 } from '@tovrel/backend/services/AgentService_v2.ts';
import { AgentSettingProfileService } from '@tovrel/backend/services/AgentSettingProfileService.ts';
import { ChatHistoryService } from '@tovrel/backend/services/ChatHistoryService.ts';
import { FileSystemService } from '@tovrel/backend/services/FileSystemService.ts';
import { FileTransferService } from '@tovrel/backend/services/FileTransferService.ts';
import { GatewayService } from '@tovrel/backend/services/GatewayService.ts';
import { HistorySqliteStore } from '@tovrel/backend/services/history/HistorySqliteStore.ts';
import { ImageAttachmentService } from '@tovrel/backend/services/ImageAttachmentService.ts';
import { ModelCapabilityService } from '@tovrel/backend/services/ModelCapabilityService.ts';
import { ResourceMonitorService } from '@tovrel/backend/services/ResourceMonitorService.ts';
import { SSHBackend } from '@tovrel/backend/services/SSHBackend.ts';
import { KnownHosts } from '@tovrel/backend/services/ssh/KnownHosts.ts';
import { TerminalCommandDraftService } from '@tovrel/backend/services/TerminalCommandDraftService.ts';
import { TerminalService } from '@tovrel/backend/services/TerminalService.ts';
import { TerminalStateStore } from '@tovrel/backend/services/terminal/TerminalStateStore.ts';
import { UIHistoryService } from '@tovrel/backend/services/UIHistoryService.ts';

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
