import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { createOpsBridge } from '../services/Gateway/bridges/createOpsBridge.ts';
import { COMPOUNDING_DB_FILE, CompoundingStore } from '../services/learning/CompoundingStore.ts';
import { seedEstateFacts } from '../services/learning/seedEstateFacts.ts';
import { OpsService } from '../services/ops/OpsService.ts';
import { OPS_DB_FILE } from '../services/ops/OpsStore.ts';
import { SessionLogService } from '../services/recording/SessionLogService.ts';
import type { Services } from './buildServices.ts';

/** Gives the agent what its runs have taught, the operations records and the session logs. */
export function attachOperations(services: Services): OpsService | undefined {
  const { name, agentService, settingsService, bridges } = services;
  const compoundingStore = openStore(services, COMPOUNDING_DB_FILE, CompoundingStore);
  agentService.setCompoundingStore(compoundingStore);
  if (compoundingStore) seedEstateFacts(compoundingStore, settingsService.getSettings(), name);

  const opsService = openStore(services, OPS_DB_FILE, OpsService);
  agentService.setOpsService(opsService);
  bridges.opsBridge = createOpsBridge({ ops: () => opsService });

  if (settingsService.getSettings().sessionLogging.enabled) startSessionLogs(services);
  return opsService;
}

/** A damaged file is left as it is, and costs its store, not the terminals. */
function openStore<Store extends { close(): void }>(
  { name, storeDir, resources }: Services,
  fileName: string,
  StoreClass: new (options: { filePath: string }) => Store,
): Store | undefined {
  const filePath = join(storeDir, fileName);
  try {
    return resources.adopt(new StoreClass({ filePath }), (store) => store.close());
  } catch (error) {
    logger(name).warn(`Going on without ${filePath}, which cannot be opened: ${messageOf(error)}`);
    return undefined;
  }
}

function startSessionLogs({ name, storeDir, resources, terminalService, agentService }: Services): void {
  const logDir = join(storeDir, 'session-logs');
  let sessionLogs: SessionLogService;
  try {
    sessionLogs = new SessionLogService({ logDir });
  } catch (error) {
    // The switch that turns logging off lies in a host that would not start.
    logger(name).warn(`Going on without session logs, since ${logDir} cannot be made: ${messageOf(error)}`);
    return;
  }
  resources.defer(() =>
    logger(name).attempt('closing the session logs', undefined, () => sessionLogs.stopAll()),
  );
  terminalService.setSessionLogger(sessionLogs);
  agentService.setSessionLogger(sessionLogs);
}
