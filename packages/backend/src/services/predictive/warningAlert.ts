import type { Alert } from '@tovrel/shared/operations/alerts.ts';
import { type EarlyWarning, warningKey } from './EarlyWarningService.ts';

/** The alert by which an early warning reaches people. */
export function warningAlert(warning: EarlyWarning): Alert {
  const { host, metric, kind, message, at } = warning;
  return {
    fingerprint: `earlywarning:${warningKey(warning)}`,
    title: message,
    severity: kind === 'anomaly' ? 'warning' : 'info',
    source: 'early-warning',
    labels: { host, metric, kind },
    at,
  };
}
