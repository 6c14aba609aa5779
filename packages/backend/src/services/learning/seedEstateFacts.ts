/*
 * Turns each saved WinRM connection into a fact about a machine and upserts it under its
 * connection identity. Any error ends in a warning in the log and never reaches the caller.
 */
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { CompoundingStore } from './CompoundingStore.ts';
import { connectionIdentity } from './connectionIdentity.ts';

/** Tells the store of every saved Windows machine; a host starts without that knowledge rather than not at all. */
export function seedEstateFacts(
  store: CompoundingStore,
  { connections }: Pick<BackendSettings, 'connections'>,
  host: 'korbackend' | 'desktop',
): void {
  // Encloses the whole loop, so the first failure also skips the connections after it; upserts
  // already made are not undone here.
  try {
    for (const connection of connections.winrm) {
      store.upsertEstateFact({
        identity: connectionIdentity(connection),
        host: connection.host,
        role: /dc/i.test(connection.name) ? 'dc' : undefined,
        domain: connection.domain,
        transport: connection.transport,
        auth: connection.auth,
      });
    }
  } catch (error) {
    logger(host).warn(`compounding estate seed skipped: ${messageOf(error)}`);
  }
}
