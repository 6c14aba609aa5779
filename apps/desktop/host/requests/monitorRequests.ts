/*
 * Connects the monitor channels to a registry that is told which page wants what, and to the
 * service that measures. Snapshots and the question whether a terminal is monitored go straight to
 * the service, without the page.
 */
import type { ResourceMonitorService } from '@tovrel/backend/services/monitor/ResourceMonitorService.ts';
import type { MonitorRequests } from '@tovrel/shared/desktop/monitor.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import type { MonitorWindowRegistry } from '../windows/MonitorWindowRegistry.ts';
import { OK } from './Collaborators.ts';

export function monitorRequests(
  registry: MonitorWindowRegistry,
  service: ResourceMonitorService,
): RequestHandlers<keyof MonitorRequests> {
  // The first four pass all their arguments on, page included, so that the registry can tell one
  // window's claims from another's.
  return {
    'monitor:start'(...args) {
      registry.retain(...args);
      return OK;
    },
    'monitor:stop'(...args) {
      registry.release(...args);
      return OK;
    },
    'monitor:subscribe'(...args) {
      registry.subscribe(...args);
      return OK;
    },
    'monitor:unsubscribe'(...args) {
      registry.unsubscribe(...args);
      return OK;
    },
    'monitor:snapshot': (_page, terminalId) => service.collectSnapshot(terminalId),
    'monitor:isMonitoring': (_page, terminalId) => ({ monitoring: service.isMonitoring(terminalId) }),
  };
}
