/*
 * Types the channels by which a page has a terminal's machine polled and gets its resource
 * figures, either on request or as pushes, and names the bridge members for them.
 */
import type { ResourceMonitorSnapshot } from '../terminals/resourceMonitor.ts';

export interface MonitorRequests {
  /** Keeps the tab's machine polled for this window; what the window receives is a matter of subscribing. */
  'monitor:start'(terminalId: string, intervalMs?: number): { ok: true };
  'monitor:stop'(terminalId: string): { ok: true };
  'monitor:subscribe'(terminalId: string): { ok: true };
  'monitor:unsubscribe'(terminalId: string): { ok: true };
  'monitor:snapshot'(terminalId: string): ResourceMonitorSnapshot;
  'monitor:isMonitoring'(terminalId: string): { monitoring: boolean };
}

export interface MonitorPushes {
  'monitor:snapshot': ResourceMonitorSnapshot;
}

/**
 * The channel monitor:snapshot stands here twice: snapshot asks once and gets an answer, while
 * onSnapshot, by its "on", becomes a subscription to the push.
 */
export const MONITOR_GROUPS = {
  monitor: {
    start: 'monitor:start',
    stop: 'monitor:stop',
    subscribe: 'monitor:subscribe',
    unsubscribe: 'monitor:unsubscribe',
    snapshot: 'monitor:snapshot',
    isMonitoring: 'monitor:isMonitoring',
    onSnapshot: 'monitor:snapshot',
  },
} as const;
