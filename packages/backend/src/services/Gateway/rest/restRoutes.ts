import type { PlainObject } from '@tovrel/shared/util/plainObject.ts';

export interface RestRoute {
  method: 'GET' | 'POST';
  /** A part that begins with ":" binds the request's part under that name. */
  path: string;
  /** The gateway method behind the route; the two routes that the overlay serves itself name none. */
  gatewayMethod: string;
  description: string;
  /** The media type of an answer that is a text; without this, answers go out as JSON. */
  textType?: string;
  /** `body` holds the query parameters of a GET request. Without this, the method gets the path's parameters. */
  buildParams?(pathParams: Record<string, string>, body: PlainObject): PlainObject;
}

/** The route through which a client names any gateway method. */
export const PASS_THROUGH = '';
export const OPENAPI_DOCUMENT = '__openapi';

export const HEALTH_PATH = '/api/v1/health';

const noParams = () => ({});

const chatParams: RestRoute['buildParams'] = ({ id }, { message, userInput }) => ({
  sessionId: id,
  userInput: message ?? userInput ?? '',
});

export function defaultRestRoutes(): RestRoute[] {
  return [
    {
      method: 'GET',
      path: HEALTH_PATH,
      gatewayMethod: 'gateway:ping',
      description: 'Liveness check',
    },
    {
      method: 'GET',
      path: '/api/v1/methods',
      gatewayMethod: 'gateway:describe',
      description: 'List all gateway RPC methods',
      buildParams: noParams,
    },
    {
      method: 'GET',
      path: '/api/v1/openapi.json',
      gatewayMethod: OPENAPI_DOCUMENT,
      description: 'OpenAPI 3 document for this REST overlay + RPC escape hatch',
    },
    {
      method: 'GET',
      path: '/api/v1/terminals',
      gatewayMethod: 'terminal:list',
      description: 'List terminal tabs',
    },
    {
      method: 'GET',
      path: '/api/v1/sessions',
      gatewayMethod: 'session:list',
      description: 'List chat sessions',
    },
    {
      method: 'POST',
      path: '/api/v1/sessions',
      gatewayMethod: 'gateway:createSession',
      description: 'Create a chat/agent session',
      buildParams: noParams,
    },
    {
      method: 'GET',
      path: '/api/v1/skills',
      gatewayMethod: 'skills:getAll',
      description: 'List loaded skills',
    },
    {
      method: 'GET',
      path: '/api/v1/observability/metrics',
      gatewayMethod: 'observability:metricsPrometheus',
      description: 'Host metrics (Prometheus text or summary)',
      textType: 'text/plain; version=0.0.4',
    },
    {
      method: 'GET',
      path: '/api/v1/observability/dashboard',
      gatewayMethod: 'observability:liveDashboardState',
      description: 'Live dashboard state',
    },
    {
      method: 'GET',
      path: '/api/v1/observability/apm',
      gatewayMethod: 'observability:apmSummary',
      description: 'APM summary',
    },
    {
      method: 'GET',
      path: '/api/v1/history/search',
      gatewayMethod: 'history:search',
      description: 'Cross-session history search (?q=)',
      buildParams: (_pathParams, { q, query }) => ({ query: q ?? query ?? '' }),
    },
    {
      method: 'POST',
      path: '/api/v1/terminals/:id/write',
      gatewayMethod: 'terminal:write',
      description: 'Write data to a terminal tab',
      buildParams: ({ id }, { data }) => ({ terminalId: id, data: data ?? '' }),
    },
    {
      method: 'GET',
      path: '/api/v1/terminals/:id/buffer',
      gatewayMethod: 'terminal:getBufferDelta',
      description: 'Read terminal output delta (?fromOffset=)',
      buildParams: ({ id }, { fromOffset }) => {
        const offset = Number(fromOffset ?? 0);
        return { terminalId: id, fromOffset: Number.isFinite(offset) ? offset : 0 };
      },
    },
    {
      method: 'POST',
      path: '/api/v1/sessions/:id/chat',
      gatewayMethod: 'agent:startTask',
      description: 'Send a message (blocking until the run finishes — prefer chat-async)',
      buildParams: chatParams,
    },
    {
      method: 'POST',
      path: '/api/v1/sessions/:id/chat-async',
      gatewayMethod: 'agent:startTaskAsync',
      description: 'Start an agent turn without waiting; subscribe to WS gateway:event for tokens',
      buildParams: chatParams,
    },
    {
      method: 'POST',
      path: '/api/v1/rpc',
      gatewayMethod: PASS_THROUGH,
      description: 'Escape hatch: any gateway method {method, params}',
    },
  ];
}

/** The first route for the verb and the path, with what the path says. */
export function matchRestRoute(
  routes: readonly RestRoute[],
  method: string,
  path: string,
): { route: RestRoute; pathParams: Record<string, string> } | undefined {
  const parts = path.split('/').filter(Boolean);
  for (const route of routes) {
    if (route.method !== method.toUpperCase()) continue;
    const patterns = route.path.split('/').filter(Boolean);
    if (patterns.length !== parts.length) continue;
    if (!patterns.every((pattern, index) => pattern.startsWith(':') || pattern === parts[index])) continue;
    const bound = patterns.flatMap((pattern, index) =>
      pattern.startsWith(':') ? [[pattern.slice(1), decodeURIComponent(parts[index]!)]] : [],
    );
    return { route, pathParams: Object.fromEntries(bound) };
  }
  return undefined;
}
