import { messageOf } from '@tovrel/shared/util/messageOf.ts';

/** A receiver that never answers must not hold an alert or a page for ever. */
const REQUEST_LIMIT_MS = 10_000;
/** The body only explains a refusal. */
const BODY_LIMIT_CHARS = 2000;
const MAX_REDIRECTS = 5;
/** The tokens in an address, which stay as they are however a receiver escapes or cuts the rest. */
const TOKENS = /[\w-]{16,}/g;

export type HttpFetch = (
  url: string,
  init: { method: string; headers: Record<string, string>; body: string },
) => Promise<{ ok: boolean; status: number; text(): Promise<string> }>;

/** One request to an address that is itself a secret: no failure and no body repeats it. */
export const httpFetch: HttpFetch = async (url, init) => {
  const address = URL.parse(url);
  if (!isUsable(address)) {
    throw new Error('The address of the channel is not a valid URL without credentials.');
  }
  const response = await deliver(address, { ...init, signal: AbortSignal.timeout(REQUEST_LIMIT_MS) });
  const body = await readBeginning(response);
  const { href, pathname, search } = address;
  const tokens = `${pathname}${search}`.match(TOKENS) ?? [];
  const secretParts = [href, pathname, search, ...tokens].filter((part) => part.length > 1);
  const text = secretParts.reduce((rest, part) => rest.replaceAll(part, '[REDACTED]'), body);
  return { ok: response.ok, status: response.status, text: async () => text.slice(0, BODY_LIMIT_CHARS) };
};

/**
 * Follows only the redirects that take the message along. After any other the client would fetch a page without it,
 * and a login page's 200 would pass for a delivery.
 */
async function deliver(address: URL, init: RequestInit, redirectsLeft = MAX_REDIRECTS): Promise<Response> {
  const response = await fetch(address, { ...init, redirect: 'manual' });
  const location = [307, 308].includes(response.status) ? response.headers.get('location') : null;
  const next = location ? URL.parse(location, address.href) : null;
  if (!isUsable(next) || redirectsLeft === 0) return response;
  await response.body?.cancel();
  return deliver(next, init, redirectsLeft - 1);
}

/** The client's own messages for any other address quote it. */
function isUsable(address: URL | null): address is URL {
  return !!address && /^https?:$/.test(address.protocol) && !address.username && !address.password;
}

async function readBeginning({ body }: Response): Promise<string> {
  let text = '';
  try {
    for await (const piece of body?.pipeThrough(new TextDecoderStream()) ?? []) {
      text += piece;
      // Beyond the limit, so that an address which straddles it is still found whole.
      if (text.length > 2 * BODY_LIMIT_CHARS) break;
    }
  } catch {
    // The status has arrived, and it alone decides.
  }
  return text;
}

/** Posts a document and answers the status; a failure has `label` in front, a refusal also its status and body. */
export async function postJson(
  http: HttpFetch,
  url: string,
  payload: object,
  label: string,
): Promise<number> {
  const headers = { 'content-type': 'application/json' };
  const response = await http(url, { method: 'POST', headers, body: JSON.stringify(payload) }).catch(
    (error: unknown) => {
      // The client says "fetch failed" of everything; only the cause tells a wrong name from a dead server.
      const reason = error instanceof Error && error.cause ? ` (${messageOf(error.cause)})` : '';
      throw new Error(`${label}: ${messageOf(error)}${reason}`);
    },
  );
  if (!response.ok) throw new Error(`${label} ${response.status}: ${await response.text()}`);
  return response.status;
}
