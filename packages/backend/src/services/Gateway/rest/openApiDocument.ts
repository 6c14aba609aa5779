import { CORE_METHODS, DESCRIBE_METHOD, METHOD_CATEGORIES } from '@tovrel/shared/gateway/methodRegistry.ts';
import { defaultRestRoutes, OPENAPI_DOCUMENT, type RestRoute } from './restRoutes.ts';

/** Describes the REST routes, and names the methods that only the pass-through route reaches. */
export function buildOpenApiDocument() {
  const methodNames = [...CORE_METHODS, DESCRIBE_METHOD].map(({ name }) => name);
  const paths: Record<string, Record<string, ReturnType<typeof describeRoute>>> = {};
  for (const route of defaultRestRoutes()) {
    if (route.gatewayMethod === OPENAPI_DOCUMENT) continue;
    paths[route.path] = { ...paths[route.path], [route.method.toLowerCase()]: describeRoute(route) };
  }
  return {
    openapi: '3.0.3',
    info: {
      title: 'Tovrel HTTP overlay',
      version: '1.0.0',
      description: [
        'Thin REST on the same port as the WebSocket JSON-RPC gateway.',
        'Streaming agent/PTY traffic stays on ws://.',
        'POST /api/v1/rpc reaches every RPC method.',
        `Core RPC methods: ${methodNames.length}.`,
        `Categories: ${METHOD_CATEGORIES.join(', ')}.`,
      ].join(' '),
    },
    paths,
    'x-gateway-rpc-methods': methodNames,
  };
}

function describeRoute({ method, path, description }: RestRoute) {
  return {
    summary: description,
    operationId: `${method}_${path.replace(/[^A-Za-z0-9]+/g, '_')}`,
    tags: ['rest'],
    ...(method === 'POST' && {
      requestBody: { content: { 'application/json': { schema: { type: 'object' } } } },
    }),
    responses: { 200: { description: 'OK' }, 401: { description: 'Unauthorized' } },
  };
}
