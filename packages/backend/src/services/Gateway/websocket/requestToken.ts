import type { IncomingMessage } from 'node:http';

function firstHeader(value: string | string[] | undefined): string {
  const entries = Array.isArray(value) ? value : [value ?? ''];
  return entries.map((entry) => entry.trim()).find(Boolean) ?? '';
}

/** The access token that a request carries: a bearer header, the "x-access-token" header or the query. */
export function extractAccessToken(request: Pick<IncomingMessage, 'headers' | 'url'>): string | undefined {
  const bearer = /^bearer\s+(.+)$/i.exec(firstHeader(request.headers.authorization))?.[1]?.trim();
  if (bearer) return bearer;
  const header = firstHeader(request.headers['x-access-token']);
  if (header) return header;
  const url = URL.parse(request.url ?? '/', 'ws://localhost');
  return url?.searchParams.get('access_token')?.trim() || undefined;
}
