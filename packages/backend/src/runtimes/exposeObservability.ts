import { emptyFleet } from '@tovrel/shared/observability/dashboard.ts';
import {
  createObservabilityBridge,
  requireObs,
} from '../services/Gateway/bridges/createObservabilityBridge.ts';
import { dashboardJsonRoute, dashboardPageRoute } from '../services/Gateway/rest/dashboardRoutes.ts';
import type { Services } from './buildServices.ts';

/** Offers the observability methods and the dashboard to remote clients, also while the services are still being built. */
export function exposeObservability({
  bridges,
  httpRoutes,
  observabilityRef,
  terminalService,
}: Services): void {
  const observability = () => observabilityRef.current;
  bridges.observabilityBridge = createObservabilityBridge({
    observability,
    terminalService: () => terminalService,
  });
  bridges.liveDashboard = () => requireObs(observability).liveDashboard;

  const getState = async () => observability()?.dashboard.state() ?? emptyFleet(Date.now());
  for (const route of [dashboardPageRoute, dashboardJsonRoute]) {
    httpRoutes.push((port) => route({ getState, isAuthorized: (request) => port.admitHttpRequest(request) }));
  }
}
