import type { MonitorNetworkInterface } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { MonitorSession, NetCounters } from './MonitorSession.ts';

/**
 * Turns the interfaces' byte counters into rates since the session's previous sample and leaves them there for the
 * next one. Samples are timed from start to start, or the time that a slow command takes would count twice.
 */
export function measureNetworkRates(
  counters: Map<string, NetCounters>,
  startedAt: number,
  session: MonitorSession | undefined,
): MonitorNetworkInterface[] {
  const previous = session?.previousNetCounters;
  const elapsedMs = startedAt - (session?.previousSampleTime ?? Number.POSITIVE_INFINITY);
  // A sample that was begun earlier but took longer than the previous one has no interval of its own.
  const seconds = elapsedMs < 0 ? Number.POSITIVE_INFINITY : Math.max(1, elapsedMs) / 1000;
  const rate = (now: number, before = now) => Math.max(0, Math.round((now - before) / seconds));
  if (session) session.previousNetCounters = counters;
  return Array.from(counters, ([name, { rxBytes, txBytes }]) => ({
    interface: name,
    rxBytesPerSec: rate(rxBytes, previous?.get(name)?.rxBytes),
    txBytesPerSec: rate(txBytes, previous?.get(name)?.txBytes),
  })).sort((a, b) => b.rxBytesPerSec + b.txBytesPerSec - a.rxBytesPerSec - a.txBytesPerSec);
}
