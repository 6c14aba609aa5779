import { join } from 'node:path';
import { COMPOUNDING_DB_FILE, CompoundingStore } from '../services/learning/CompoundingStore.ts';
import { seedEstateFacts } from '../services/learning/seedEstateFacts.ts';
import type { Services } from './buildServices.ts';

/** Gives the agent what its runs have taught. */
export function attachOperations({
  name,
  storeDir,
  resources,
  agentService,
  settingsService,
}: Services): void {
  const compoundingStore = new CompoundingStore({ filePath: join(storeDir, COMPOUNDING_DB_FILE) });
  resources.defer(() => compoundingStore.close());
  agentService.setCompoundingStore(compoundingStore);
  seedEstateFacts(compoundingStore, settingsService.getSettings(), name);
}
