/*
 * Builds a whole gateway for a test: services on a fresh directory, then bridges over them, then a
 * WebSocket and REST adapter that is listening before the function returns. The gateway, the agent
 * and the bridges share service instances, so a test can look at the returned services for what a
 * client's request has changed. Shutdown is registered on the test context, and the caller also
 * gets the REST base URL and a function that connects a client.
 */
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { GatewayClient } from '@tovrel/testing/GatewayClient.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeCommandPolicyService } from '../../adapters/node/NodeCommandPolicyService.ts';
import { NodeMcpToolService } from '../../adapters/node/NodeMcpToolService.ts';
import { NodeMemoryService } from '../../adapters/node/NodeMemoryService.ts';
import { NodeSettingsService } from '../../adapters/node/NodeSettingsService.ts';
import { NodeSkillService } from '../../adapters/node/NodeSkillService.ts';
import { createNodeSettingsBackups } from '../../adapters/node/nodeSettingsBackups.ts';
import { AgentService_v2 } from '../AgentService_v2.ts';
import { AgentSettingProfileService } from '../AgentSettingProfileService.ts';
import { ChatHistoryService } from '../ChatHistoryService.ts';
import { FileSystemService } from '../FileSystemService.ts';
import { FileTransferService } from '../FileTransferService.ts';
import { GatewayService } from '../GatewayService.ts';
import { HistorySqliteStore } from '../history/HistorySqliteStore.ts';
import { ImageAttachmentService } from '../ImageAttachmentService.ts';
import { ModelCapabilityService } from '../ModelCapabilityService.ts';
import { TerminalCommandDraftService } from '../TerminalCommandDraftService.ts';
import { TerminalService } from '../TerminalService.ts';
import { UIHistoryService } from '../UIHistoryService.ts';
import { createServiceBridges } from './bridges/createServiceBridges.ts';
import { createRequestExecutor } from './createRequestExecutor.ts';
import { makeRestCatchAllHandler } from './restOverlay.ts';
import type { ServiceBridges } from './serviceBridges.ts';
import { WebSocketGatewayAdapter } from './WebSocketGatewayAdapter.ts';

/**
 * The adapter and the request executor share this logger, so what they log stays out of the test
 * output.
 */
const quietLogger = { info: () => {}, warn: () => {}, error: () => {} };

/** A gateway on a free port over real services in a directory of its own. */
export async function startGateway(t: TestContext, otherBridges: ServiceBridges = {}) {
  const directory = temporaryDirectory(t);
  // Both variables are set before the first service is built, so that code reading them finds the
  // test directory. They belong to the whole process: a later call in the same process replaces
  // them for gateways that are still running too.
  process.env.KORVASH_STORE_DIR = directory;
  process.env.HOME = directory;
  const settingsService = new NodeSettingsService(directory);
  const commandPolicyService = new NodeCommandPolicyService(directory);
  const mcpToolService = new NodeMcpToolService(directory);
  const skillService = new NodeSkillService(directory, settingsService);
  const memoryService = new NodeMemoryService(directory);
  const imageAttachmentService = new ImageAttachmentService(directory);
  const terminalService = new TerminalService();
  const fileSystemService = new FileSystemService(terminalService);
  const fileTransferService = new FileTransferService(fileSystemService, terminalService);
  // Both histories and the bridges use this one store, so it is closed once, at the very end.
  const historyStore = new HistorySqliteStore({ filePath: join(directory, 'history.sqlite') });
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
  );
  const gatewayService = new GatewayService(
    terminalService,
    agentService,
    uiHistoryService,
    commandPolicyService,
    settingsService,
    mcpToolService,
  );
  const settingsBackups = createNodeSettingsBackups(settingsService, (settings) =>
    agentService.updateSettings(settings),
  );
  const bridges = createServiceBridges({
    gatewayService,
    agentService,
    terminalService,
    terminalCommandDraftService: new TerminalCommandDraftService(terminalService, settingsService),
    uiHistoryService,
    settingsService,
    modelCapabilityService: new ModelCapabilityService(),
    agentSettingProfileService: new AgentSettingProfileService({
      settingsService,
      commandPolicyService,
      mcpToolService,
      skillService,
      memoryService,
    }),
    skillService,
    memoryService,
    mcpToolService,
    commandPolicyService,
    imageAttachmentService,
    fileSystemService,
    fileTransferService,
    historyStore,
    settingsBackups,
  });
  // Port 0 lets the system choose a free port, so gateways can run side by side. In
  // `executeRequest` the entries of `otherBridges` are spread last and replace a built-in bridge
  // of the same name.
  const adapter = new WebSocketGatewayAdapter(gatewayService, {
    host: '127.0.0.1',
    port: 0,
    logger: quietLogger,
    executeRequest: createRequestExecutor(gatewayService, { ...bridges, ...otherBridges }, quietLogger),
    httpRoutes: [
      {
        path: '/api/v1/*',
        handler: makeRestCatchAllHandler({
          // `adapter` is not assigned yet while these options are built. The arrow functions read
          // it when a request arrives, and by then it is.
          isAuthorized: (request) => adapter.admitHttpRequest(request),
          dispatch: (method, params) => adapter.handleRequest(method, params),
        }),
      },
    ],
  });
  const address = await adapter.start();
  // The order matters: first the adapter stops taking requests, then the terminals are ended, and
  // the UI history is disposed before the store beneath it closes.
  t.after(async () => {
    await adapter.stop();
    for (const { id } of terminalService.getDisplayTerminals()) terminalService.kill(id);
    uiHistoryService.dispose();
    historyStore.close();
  });
  const port = address?.port;
  return {
    directory,
    settingsService,
    agentService,
    terminalService,
    gatewayService,
    chatHistoryService,
    url: `http://127.0.0.1:${port}/api/v1`,
    // Each call connects anew, so one test can have several clients.
    connect: () => GatewayClient.connect(`ws://127.0.0.1:${port}/`),
  };
}
