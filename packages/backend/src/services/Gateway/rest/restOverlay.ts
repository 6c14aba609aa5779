import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Readable } from 'node:stream';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { buildOpenApiDocument } from './openApiDocument.ts';
import {
  defaultRestRoutes,
  matchRestRoute,
  OPENAPI_DOCUMENT,
  PASS_THROUGH,
  type RestRoute,
} from './restRoutes.ts';

const MAX_BODY_CHARACTERS = 2_000_000;

export interface RestRequest {
  method: string;
  path: string;
  /** The query parameters, for a request without a body. */
  body: PlainObject;
}

export interface RestResult {
  status: number;
  /** Sent as JSON, a text as it stands; absent for an answer without a body. */
  body?: unknown;
  headers?: Record<string, string>;
}

/** Runs a gateway method for a caller that has no connection. */
export type GatewayDispatch = (method: string, params: unknown) => Promise<unknown>;

const PREFLIGHT: RestResult = {
  status: 204,
  headers: {
    'access-control-allow-origin': '*',
    'access-control-allow-methods': 'GET, POST, OPTIONS',
    'access-control-allow-headers': 'Authorization, Content-Type',
  },
};

const UNREADABLE_BODY: RestResult = {
  status: 400,
  body: {
    error: 'bad_request',
    message: `The body must be a JSON object of at most ${MAX_BODY_CHARACTERS} characters; the WebSocket takes larger requests.`,
  },
};

/** Serves the REST routes to the clients that `isAuthorized` admits. */
export function makeRestCatchAllHandler({
  isAuthorized,
  dispatch,
}: {
  isAuthorized(request: IncomingMessage): Promise<boolean>;
  dispatch(method: string, params: unknown, request: IncomingMessage): Promise<unknown>;
}): (request: IncomingMessage, response: ServerResponse) => Promise<void> {
  const routes = defaultRestRoutes();

  async function answer(request: IncomingMessage): Promise<RestResult> {
    if (!(await isAuthorized(request))) return { status: 401, body: { error: 'unauthorized' } };
    const { method = 'GET' } = request;
    const url = new URL(request.url ?? '/', 'http://localhost');
    const body =
      method === 'POST' || method === 'PUT'
        ? await readJsonBody(request)
        : Object.fromEntries(url.searchParams);
    // A message that did not arrive whole must not start a run, nor stop the one in progress.
    if (!body) return UNREADABLE_BODY;
    const dispatchForClient: GatewayDispatch = (name, params) => dispatch(name, params, request);
    return handleRestRequest(routes, dispatchForClient, { method, path: url.pathname, body });
  }

  return async (request, response) => {
    const { status, body, headers } = await answer(request).catch(
      (error): RestResult => ({
        status: 500,
        body: { error: 'internal', message: messageOf(error) },
      }),
    );
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', ...headers });
    response.end(typeof body === 'string' || body === undefined ? body : JSON.stringify(body));
  };
}

export async function handleRestRequest(
  routes: readonly RestRoute[],
  dispatch: GatewayDispatch,
  { method, path, body }: RestRequest,
): Promise<RestResult> {
  if (method.toUpperCase() === 'OPTIONS') return PREFLIGHT;
  const match = matchRestRoute(routes, method, path);
  if (!match) {
    return { status: 404, body: { error: 'not_found', message: `No REST route for ${method} ${path}` } };
  }
  const { route, pathParams } = match;
  if (route.gatewayMethod === OPENAPI_DOCUMENT) return { status: 200, body: buildOpenApiDocument() };
  if (route.gatewayMethod !== PASS_THROUGH) {
    const params = route.buildParams?.(pathParams, body) ?? pathParams;
    const result = await callMethod(dispatch, route.gatewayMethod, params);
    if (!route.textType || typeof result.body !== 'string') return result;
    return { ...result, headers: { 'content-type': route.textType } };
  }
  if (typeof body.method === 'string' && body.method !== '') {
    return callMethod(dispatch, body.method, body.params ?? {});
  }
  const message = 'POST /api/v1/rpc needs {"method": "...", "params": {...}}';
  return { status: 400, body: { error: 'bad_request', message } };
}

async function callMethod(dispatch: GatewayDispatch, method: string, params: unknown): Promise<RestResult> {
  try {
    return { status: 200, body: (await dispatch(method, params)) ?? { ok: true } };
  } catch (error) {
    const message = messageOf(error);
    return { status: statusOf(message), body: { error: 'gateway_error', message } };
  }
}

function statusOf(message: string): number {
  if (/not found|no terminal|no session|no playbook/i.test(message)) return 404;
  return /invalid|bad request|must be|requires/i.test(message) ? 400 : 500;
}

/** The object in the body, an empty one without a body, or nothing when the body holds none or is too long. */
export async function readJsonBody(request: Readable): Promise<PlainObject | undefined> {
  request.setEncoding('utf8');
  let text = '';
  let isTooLong = false;
  // Read to its end in any case: a client that still sends does not hear the answer.
  for await (const chunk of request) {
    isTooLong ||= text.length + chunk.length > MAX_BODY_CHARACTERS;
    text = isTooLong ? '' : text + chunk;
  }
  if (isTooLong) return undefined;
  if (text === '') return {};
  try {
    const body: unknown = JSON.parse(text);
    return isPlainObject(body) ? body : undefined;
  } catch {
    return undefined;
  }
}
