import { setTimeout as sleep } from 'node:timers/promises';
import type { NatsEventBus } from './NatsEventBus.ts';

const DEFAULT_RETRY_MS = 2000;

export interface StayConnectedOptions {
  signal: AbortSignal;
  retryMs?: number;
  /** Told once for each time that the mesh is found to be away, not of every attempt. */
  onUnavailable(error: unknown): void;
  /** Told when the mesh is there after that. */
  onReturned?(): void;
}

/** Connects, and does so again whenever the client has given up, until the signal fires. */
export async function stayConnected(
  bus: NatsEventBus,
  { signal, retryMs = DEFAULT_RETRY_MS, onUnavailable, onReturned }: StayConnectedOptions,
): Promise<void> {
  let isReported = false;
  while (!signal.aborted) {
    try {
      await bus.connect();
      if (isReported) onReturned?.();
      isReported = false;
      await (signal.aborted ? bus.close() : bus.connection?.closed());
    } catch (error) {
      if (!isReported) onUnavailable(error);
      isReported = true;
    }
    await sleep(retryMs, undefined, { ref: false });
  }
}
