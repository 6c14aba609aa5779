import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { NatsEventBus } from '../../services/automation/triggers/mesh/NatsEventBus.ts';
import { resolveNatsOptions } from '../../services/automation/triggers/mesh/natsOptions.ts';
import { stayConnected } from '../../services/automation/triggers/mesh/stayConnected.ts';
import type { Services } from '../buildServices.ts';
import type { Edges } from '../Edges.ts';

const log = logger('korbackend');

/** The server runs its schedule and joins the mesh that the settings name at its start, without waiting for it. */
export function serverEdges({ settingsService, resources }: Services): Edges {
  const options = resolveNatsOptions(settingsService.getSettings());
  if (!options) return {};
  const natsBus = new NatsEventBus(options);
  const leave = new AbortController();
  resources.defer(() => leave.abort());
  log.inBackground(
    'Joining the mesh',
    stayConnected(natsBus, {
      signal: leave.signal,
      retryMs: options.reconnectTimeWait,
      onUnavailable: (error) => log.warn(`NATS mesh unavailable: ${messageOf(error)}`),
      onReturned: () => log.info('NATS mesh joined.'),
    }),
  );
  return { natsBus };
}
