import type { IncomingMessage } from 'node:http';
import type { ServedDashboardState } from '@tovrel/shared/observability/dashboard.ts';
import { DASHBOARD_JSON_PATH, renderLiveDashboardHtml } from '../../dashboard/renderDashboardHtml.ts';
import { answerText, type GatewayHttpRoute } from '../websocket/gatewayServer.ts';

export interface DashboardSource {
  isAuthorized(request: IncomingMessage): Promise<boolean>;
  getState(): Promise<ServedDashboardState>;
}

export function dashboardPageRoute(source: DashboardSource): GatewayHttpRoute {
  return route(source, '/dashboard', 'text/html', (state) =>
    renderLiveDashboardHtml(state, { dataUrl: DASHBOARD_JSON_PATH }),
  );
}

export function dashboardJsonRoute(source: DashboardSource): GatewayHttpRoute {
  return route(source, DASHBOARD_JSON_PATH, 'application/json', JSON.stringify);
}

function route(
  { isAuthorized, getState }: DashboardSource,
  path: string,
  type: string,
  render: (state: ServedDashboardState) => string,
): GatewayHttpRoute {
  return {
    path,
    async handler(request, response) {
      if (!(await isAuthorized(request))) return answerText(response, 401, 'missing/invalid access token');
      const body = render(await getState());
      response
        .writeHead(200, { 'content-type': `${type}; charset=utf-8`, 'cache-control': 'no-store' })
        .end(body);
    },
  };
}
