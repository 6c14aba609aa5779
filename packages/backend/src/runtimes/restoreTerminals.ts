/*
 * Hands the options to the terminal service and turns its result into log lines; a tab that failed
 * becomes a warning and does not make the promise reject.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import type { RestoreOptions } from '../services/terminal/tabs/TerminalTabs.ts';
import type { Services } from './buildServices.ts';

/** Opens the tabs of the last run, and says how that went. */
export async function restoreTerminals(
  { name, terminalService }: Services,
  options?: RestoreOptions,
): Promise<void> {
  const { restored, failed } = await terminalService.restorePersistedTerminals(options);
  // With no tab restored and none failed, nothing is logged.
  if (restored.length + failed.length === 0) return;
  const log = logger(name);
  log.info(`Terminal restore completed. restored=${restored.length} failed=${failed.length}`);
  for (const { id, reason } of failed) log.warn(`Terminal restore failed for ${id}: ${reason}`);
}
