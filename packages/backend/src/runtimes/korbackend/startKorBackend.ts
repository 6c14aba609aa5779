import { createNodeSettingsBackups } from '../../adapters/node/nodeSettingsBackups.ts';
import type { WebSocketGatewayControlService } from '../../services/Gateway/websocket/WebSocketGatewayControlService.ts';
import { HistoryStorageMigration } from '../../services/history/HistoryStorageMigration.ts';
import { startIdleTerminalSweeper } from '../../services/terminal/startIdleTerminalSweeper.ts';
import type { TerminalService } from '../../services/terminal/TerminalService.ts';
import { buildServices, type KorBackendServices } from '../buildServices.ts';
import { createGatewayControl } from '../createGatewayControl.ts';
import { equipAgent } from '../equipAgent.ts';
import { boolFromEnv, gatewayPolicyFromEnv, limitFromEnv, resolveDataDir } from './environment.ts';
import { adviseOnModel, supplyModelKey } from './modelAdvice.ts';
import { stopOnSignals } from './stopOnSignals.ts';

/** Starts the headless server; settles when clients can connect. */
export async function startKorBackend(): Promise<void> {
  const dataDir = resolveDataDir();
  // The history database and the ledgers find their files by it.
  process.env.KORVASH_STORE_DIR = dataDir;
  await new HistoryStorageMigration({ baseDir: dataDir }).run();

  const services = buildServices(dataDir);
  supplyModelKey(services.settingsService);
  const { agentService, settingsService, skillService, mcpToolService, terminalService } = services;
  process.once('exit', () => {
    terminalService.flushPersistedState();
    services.historyStore.close();
  });
  await restoreTerminals(terminalService);
  agentService.updateSettings(settingsService.getSettings());
  await skillService.reload();
  await mcpToolService.reloadAll();
  equipAgent(services);

  const terminalId = process.env.KORBACKEND_TERMINAL_ID || 'local-main';
  if (boolFromEnv('KORBACKEND_BOOTSTRAP_LOCAL_TERMINAL', true)) {
    await bootstrapTerminal(terminalService, terminalId);
  }
  const settingsBackups = createNodeSettingsBackups(settingsService, (settings) =>
    agentService.updateSettings(settings),
  );
  startIdleTerminalSweeper(terminalService, {
    idleMinutes: limitFromEnv('TOVREL_IDLE_TIMEOUT_MINUTES', 30),
    protectedIds: [terminalId],
  });
  const gatewayControl = createGatewayControl(services, settingsBackups);
  await gatewayControl.applyPolicy(gatewayPolicyFromEnv());
  stopOnSignals(services, gatewayControl);

  console.log('[korbackend] Started.');
  printEndpoints(gatewayControl);
  await printFiles(dataDir, services);
  adviseOnModel(settingsService);
}

async function restoreTerminals(terminals: TerminalService): Promise<void> {
  const { restored, failed } = await terminals.restorePersistedTerminals();
  if (restored.length + failed.length === 0) return;
  console.log(`[korbackend] Terminal restore completed. restored=${restored.length} failed=${failed.length}`);
  for (const { id, reason } of failed) {
    console.warn(`[korbackend] Terminal restore failed for ${id}: ${reason}`);
  }
}

/** A server without any tab gets one, so that a client finds something to type into. */
async function bootstrapTerminal(terminals: TerminalService, id: string): Promise<void> {
  if (terminals.getDisplayTerminals().length > 0) return;
  const { KORBACKEND_TERMINAL_TITLE: title, KORBACKEND_TERMINAL_CWD: cwd } = process.env;
  const shell = process.env.KORBACKEND_TERMINAL_SHELL;
  try {
    await terminals.createTerminal({
      type: 'local',
      id,
      title: title || 'Local',
      cols: 120,
      rows: 32,
      cwd,
      shell,
    });
    console.log(`[korbackend] Bootstrapped terminal: ${id}`);
  } catch (error) {
    console.warn('[korbackend] Failed to bootstrap default terminal:', error);
  }
}

function printEndpoints(gatewayControl: WebSocketGatewayControlService): void {
  const { running, host, port } = gatewayControl.getState();
  if (!running || !host) {
    console.log('[korbackend] WebSocket RPC endpoint: disabled');
    return;
  }
  const address = `${host.includes(':') ? `[${host}]` : host}:${port}`;
  console.log(`[korbackend] WebSocket RPC endpoint: ws://${address}`);
  console.log(`[korbackend] REST API: http://${address}/api/v1/health  (OpenAPI /api/v1/openapi.json)`);
}

async function printFiles(dataDir: string, services: KorBackendServices): Promise<void> {
  console.log(`[korbackend] Data directory: ${dataDir}`);
  console.log(`[korbackend] Settings file: ${services.settingsService.getSettingsPath()}`);
  console.log(`[korbackend] Memory file: ${await services.memoryService.getMemoryFilePath()}`);
  console.log(`[korbackend] Access token file: ${services.accessTokenService.getStorageFilePath()}`);
}
