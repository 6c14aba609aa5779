import { logger } from '@tovrel/shared/util/logger.ts';
import type { AlertService } from './AlertService.ts';
import type { IncidentLedger } from './IncidentLedger.ts';
import type { WatchdogTransition } from './UptimeWatchdog.ts';

const SOURCE = 'watchdog';

/** Turns every change of a watched target into an alert, and its going down into an incident as well. */
export function watchdogReaction(deps: {
  alertService: AlertService;
  incidentLedger: IncidentLedger;
  log(line: string): void;
}): WatchdogTransition {
  return ({ target: { name }, lastError }, from, to) => {
    deps.log(`[watchdog] ${name}: ${from} -> ${to}`);
    const firing = deps.alertService.fire({
      fingerprint: `watchdog:${name}:${to}`,
      title: `${name} is ${to}`,
      severity: to === 'down' ? 'critical' : 'warning',
      source: SOURCE,
      ...(lastError && { detail: lastError }),
      labels: { host: name, state: to },
      at: Date.now(),
    });
    logger(SOURCE).inBackground('alert', firing);
    if (to !== 'down') return;
    deps.incidentLedger.create({
      title: `${name} down`,
      severity: 'sev2',
      affected: [name],
      source: SOURCE,
      detectText: lastError ?? 'liveness probe failed',
    });
  };
}
