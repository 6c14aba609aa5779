import { homedir } from 'node:os';
import { logger } from '@tovrel/shared/util/logger.ts';
import { createNodeSettingsBackups } from '../../adapters/node/nodeSettingsBackups.ts';
import { GatewayRateLimiter } from '../../services/Gateway/websocket/GatewayRateLimiter.ts';
import type { WebSocketGatewayControlService } from '../../services/Gateway/websocket/WebSocketGatewayControlService.ts';
import { HistoryStorageMigration } from '../../services/history/HistoryStorageMigration.ts';
import { announceSettings } from '../../services/settings/SettingsAccess.ts';
import { startIdleTerminalSweeper } from '../../services/terminal/startIdleTerminalSweeper.ts';
import type { TerminalService } from '../../services/terminal/TerminalService.ts';
import { attachWings } from '../attachWings.ts';
import { buildServices } from '../buildServices.ts';
import { createGatewayControl } from '../createGatewayControl.ts';
import { restoreTerminals } from '../restoreTerminals.ts';
import { settingsAccess } from '../settingsAccess.ts';
import {
  boolFromEnv,
  gatewayPolicyFromEnv,
  limitFromEnv,
  listUnknownVariables,
  positiveFromEnv,
} from './environment.ts';
import { adviseOnModel, supplyModelKey } from './modelAdvice.ts';
import { openServerStores, type ServerStores } from './openServerStores.ts';
import { serverEdges } from './serverEdges.ts';
import { claimDataDir, portTaken, requireFreePort } from './startChecks.ts';
import { stopOnSignals } from './stopOnSignals.ts';

const log = logger('korbackend');

/** Starts the headless server; settles when clients can connect. */
export async function startKorBackend(): Promise<void> {
  const policy = gatewayPolicyFromEnv();
  await requireFreePort(policy);
  const dataDir = await claimDataDir();
  // Plugins find the stores by it.
  process.env.KORVASH_STORE_DIR = dataDir;
  // A service manager may name none, and many programs need one.
  process.env.HOME ??= homedir();
  await new HistoryStorageMigration({ baseDir: dataDir }).run();

  const stores = openServerStores(dataDir);
  const { settingsService, skillService, mcpToolService } = stores;
  const services = buildServices({ name: 'korbackend', dataDir, stores });
  const { agentService, terminalService } = services;
  process.once('exit', () => services.resources.dispose());
  settingsService.onDidChange(() => void services.agentSettingProfileService.autoSaveActiveProfile());
  supplyModelKey(settingsService);
  await restoreTerminals(services);
  agentService.updateSettings(settingsService.getSettings());
  await skillService.reload();
  await mcpToolService.reloadAll();
  const { automation } = attachWings(services, serverEdges(services));

  const terminalId = process.env.KORBACKEND_TERMINAL_ID || 'local-main';
  if (boolFromEnv('KORBACKEND_BOOTSTRAP_LOCAL_TERMINAL', true)) {
    await bootstrapTerminal(terminalService, terminalId);
  }
  const settingsBackups = createNodeSettingsBackups(settingsService, (settings) =>
    agentService.updateSettings(settings),
  );
  settingsService.followFile(() => announceSettings(settingsAccess(services)));
  startIdleTerminalSweeper(terminalService, {
    idleMinutes: limitFromEnv('TOVREL_IDLE_TIMEOUT_MINUTES', 30),
    protectedIds: [terminalId],
  });
  const rateLimiter = new GatewayRateLimiter({
    capacity: positiveFromEnv('TOVREL_RATE_LIMIT_BURST', 60),
    refillPerSecond: positiveFromEnv('TOVREL_RATE_LIMIT_REFILL', 1),
  });
  const gatewayControl = createGatewayControl(services, { rateLimiter, settingsBackups });
  const { running, access } = await gatewayControl.applyPolicy(policy);
  if (!running && access !== 'disabled') throw portTaken(policy.port);
  stopOnSignals(services, gatewayControl, automation);

  const unknown = listUnknownVariables();
  if (unknown.length > 0) log.warn(`Ignored: ${unknown.join(', ')}. docs/server.md lists the variables.`);
  log.info('Started.');
  printEndpoints(gatewayControl);
  await printFiles(dataDir, stores);
  adviseOnModel(settingsService);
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
    log.info(`Bootstrapped terminal: ${id}`);
  } catch (error) {
    log.warn('Failed to bootstrap default terminal:', error);
  }
}

function printEndpoints(gatewayControl: WebSocketGatewayControlService): void {
  const { running, host, port } = gatewayControl.getState();
  if (!running || !host) {
    log.info('WebSocket RPC endpoint: disabled');
    return;
  }
  const address = `${host.includes(':') ? `[${host}]` : host}:${port}`;
  log.info(`WebSocket RPC endpoint: ws://${address}`);
  log.info(`Live dashboard: http://${address}/dashboard`);
  log.info(`REST API: http://${address}/api/v1/health  (OpenAPI /api/v1/openapi.json)`);
}

async function printFiles(dataDir: string, stores: ServerStores): Promise<void> {
  log.info(`Data directory: ${dataDir}`);
  log.info(`Settings file: ${stores.settingsService.getSettingsPath()}`);
  log.info(`Memory file: ${await stores.memoryService.getMemoryFilePath()}`);
  log.info(`Access token file: ${stores.accessTokenService.getStorageFilePath()}`);
}
