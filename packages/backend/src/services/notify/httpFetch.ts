/** A receiver that never answers must not hold an alert or a page for ever. */
const REQUEST_LIMIT_MS = 10_000;
/** The body only explains a refusal. */
const BODY_LIMIT_CHARS = 2000;

export type HttpFetch = (
  url: string,
  init: { method: string; headers: Record<string, string>; body: string },
) => Promise<{ ok: boolean; status: number; text(): Promise<string> }>;

/** One request to an address that is itself a secret: no failure and no body repeats it. */
export const httpFetch: HttpFetch = async (url, init) => {
  const address = URL.parse(url);
  // The client's own messages for these two quote the address.
  if (!address || address.username || address.password) {
    throw new Error('The address of the channel is not a valid URL without credentials.');
  }
  const response = await fetch(address, { ...init, signal: AbortSignal.timeout(REQUEST_LIMIT_MS) });
  const body = await readBeginning(response);
  const secretParts = [address.href, address.pathname, address.search].filter((part) => part.length > 1);
  const text = secretParts.reduce((rest, part) => rest.replaceAll(part, '[REDACTED]'), body);
  return { ok: response.ok, status: response.status, text: async () => text.slice(0, BODY_LIMIT_CHARS) };
};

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

/** Posts a document and answers the status; a refusal fails under `label`, with status and body. */
export async function postJson(
  http: HttpFetch,
  url: string,
  payload: object,
  label: string,
): Promise<number> {
  const headers = { 'content-type': 'application/json' };
  const response = await http(url, { method: 'POST', headers, body: JSON.stringify(payload) });
  if (!response.ok) throw new Error(`${label} ${response.status}: ${await response.text()}`);
  return response.status;
}
