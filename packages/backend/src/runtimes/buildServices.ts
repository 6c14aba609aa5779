import { join } from 'node:path';
import { renewTerminalConfig } from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import { ImageAttachmentService } from '../services/AgentHelper/input/ImageAttachmentService.ts';
import { AgentService_v2 } from '../services/agent/AgentService_v2.ts';
import { FileSystemService } from '../services/files/FileSystemService.ts';
import { FileTransferService } from '../services/files/FileTransferService.ts';
import type { ServiceBridges } from '../services/Gateway/bridges/serviceBridges.ts';
import { GatewayService } from '../services/Gateway/GatewayService.ts';
import { ChatHistoryService } from '../services/history/ChatHistoryService.ts';
import { HistorySqliteStore } from '../services/history/HistorySqliteStore.ts';
import { resolveHistoryStoragePaths } from '../services/history/storagePaths.ts';
import { UIHistoryService } from '../services/history/UIHistoryService.ts';
import { ModelCapabilityService } from '../services/models/ModelCapabilityService.ts';
import { TerminalCommandDraftService } from '../services/models/TerminalCommandDraftService.ts';
import { ResourceMonitorService } from '../services/monitor/ResourceMonitorService.ts';
import type { ObservabilityHandle } from '../services/observability/createObservability.ts';
import { pluginRoots } from '../services/plugin/pluginFolders.ts';
import { OwnFiles } from '../services/security/OwnFiles.ts';
import { AgentSettingProfileService } from '../services/settings/AgentSettingProfileService.ts';
import { KnownHosts } from '../services/ssh/connection/KnownHosts.ts';
import { TerminalService } from '../services/terminal/TerminalService.ts';
import { TerminalStateStore } from '../services/terminal/tabs/TerminalStateStore.ts';
import { createDefaultBackends } from './defaultBackends.ts';
import type { HostRoute } from './HostRoute.ts';
import type { HostStores } from './HostStores.ts';

export interface Host {
  /** Heads the host's log lines. */
  name: 'korbackend' | 'desktop';
  /** Holds the tab list, the known hosts and attached pictures. */
  dataDir: string;
  /** Holds the history, the ledgers and the session logs; the data directory when not given. */
  storeDir?: string;
  stores: HostStores;
}

export type Services = ReturnType<typeof buildServices>;

/** Builds every service that all hosts have and wires them to each other; nothing runs yet. */
export function buildServices({ name, dataDir, storeDir = dataDir, stores }: Host) {
  const { settingsService, commandPolicyService, mcpToolService, skillService, memoryService } = stores;
  const resources = new DisposableStack();
  const modelCapabilityService = new ModelCapabilityService();
  const imageAttachmentService = new ImageAttachmentService(dataDir);
  const terminalService = new TerminalService({
    terminalStateStore: new TerminalStateStore(join(dataDir, 'terminal-tabs-state.json')),
    backends: createDefaultBackends(new KnownHosts(join(dataDir, 'ssh-known-hosts.json'))),
    renewConfig: (config) => renewTerminalConfig(config, settingsService.getSettings().connections),
  });
  resources.defer(() => terminalService.flushPersistedState());
  const fileSystemService = new FileSystemService(terminalService);
  const fileTransferService = new FileTransferService(fileSystemService, terminalService);
  const historyStore = new HistorySqliteStore({
    filePath: resolveHistoryStoragePaths(storeDir).sqliteDbPath,
  });
  resources.defer(() => historyStore.close());
  const uiHistoryService = new UIHistoryService({ store: historyStore });
  resources.defer(() => uiHistoryService.dispose());
  const chatHistoryService = new ChatHistoryService({ store: historyStore });

  const ownFiles = new OwnFiles({
    directories: [dataDir, storeDir, ...pluginRoots()],
    open: async () => [...memoryService.getPaths(), await skillService.resolvePrimaryRoot()],
  });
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
    ownFiles,
  );
  const agentSettingProfileService = new AgentSettingProfileService({
    settingsService,
    commandPolicyService,
    mcpToolService,
    skillService,
    memoryService,
    onSettingsChanged: (settings) => agentService.updateSettings(settings),
  });

  const gatewayService = new GatewayService(
    terminalService,
    agentService,
    uiHistoryService,
    settingsService,
    mcpToolService,
  );
  fileTransferService.setRawEventPublisher((channel, data) => gatewayService.broadcastRaw(channel, data));
  const terminalCommandDraftService = new TerminalCommandDraftService(terminalService, settingsService);
  const resourceMonitorService = new ResourceMonitorService(terminalService);
  resources.defer(() => resourceMonitorService.stopAll());
  const bridges: ServiceBridges = {};
  const httpRoutes: HostRoute[] = [];
  const observabilityRef: { current?: ObservabilityHandle } = {};

  return {
    name,
    dataDir,
    storeDir,
    /** Closes what was opened, the latest first; the host disposes of it once, at its exit. */
    resources,
    /** What remote clients can call; looked up at each request, so it may be filled after the port has opened. */
    bridges,
    /** Likewise for what they can fetch. */
    httpRoutes,
    /** Empty until the wings are attached, which may be after the port and the windows have opened. */
    observabilityRef,
    ...stores,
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
    resourceMonitorService,
  };
}
