import { MONITOR_SNAPSHOT } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { Telemetry } from './buildTelemetry.ts';
import type { Surroundings } from './Surroundings.ts';

/**
 * A state holds every host, so one for each snapshot would cost the square of the fleet. Snapshots that come within
 * this time of a publish share the next one.
 */
const PUBLISH_PAUSE_MS = 250;

/** Records every snapshot of the resource monitor and lets the live pages know. */
export function feedFromMonitor(host: Surroundings, { metricsLedger, liveDashboard }: Telemetry): void {
  const publish = host.guarded('dashboard publish', () => liveDashboard.publish());
  let pause: NodeJS.Timeout | undefined;
  let hasNews = false;

  function publishNews(): void {
    pause = undefined;
    if (!hasNews) return;
    hasNews = false;
    pause = setTimeout(publishNews, PUBLISH_PAUSE_MS).unref();
    publish();
  }

  host.resources?.defer(() => clearTimeout(pause));
  host.setMonitorPublisher((channel, snapshot) => {
    if (channel !== MONITOR_SNAPSHOT || !isPlainObject(snapshot)) return;
    // A collection may end after the host has closed its stores.
    if (host.resources?.disposed) return;
    host.guarded('metrics feed', () => {
      metricsLedger.record(snapshot.terminalId || 'local', snapshot);
      hasNews = true;
      if (!pause) publishNews();
    })();
  });
}
