import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { Dispatcher } from 'undici';

/** The longest time that a timer takes, which is 24 days. */
const FOR_EVER_MS = 2 ** 31 - 1;

/** Kept for its connections. */
let proxied: Dispatcher | undefined;

/**
 * The way to a model: the proxy that `https_proxy` names to every program, as in companies that let nobody out without it,
 * or else the usual one of Node.js. Addresses by plain HTTP are those of this machine and its network.
 */
async function findDispatcher(address: string): Promise<Dispatcher> {
  const { EnvHttpProxyAgent, getGlobalDispatcher } = await import('undici');
  const { HTTPS_PROXY, https_proxy: proxy = HTTPS_PROXY } = process.env;
  if (!proxy || !/^https:/i.test(address)) return getGlobalDispatcher();
  try {
    // By either name, a SOCKS proxy finds the model's host by itself.
    const httpsProxy = (proxy.includes('://') ? proxy : `http://${proxy}`).replace(/^socks5h:/i, 'socks5:');
    proxied ??= new EnvHttpProxyAgent({ httpProxy: '', httpsProxy });
    return proxied;
  } catch (error) {
    // The error itself holds the address, and so the password.
    throw new Error(`The proxy's address in "https_proxy" cannot be used: ${messageOf(error)}`);
  }
}

/**
 * How the model library sends requests: a model may read a long conversation, or think, for any time before its next
 * word, and only its user ends that. Node's own `fetch` would after five minutes, and is told otherwise only by a
 * dispatcher. A connection that is dead, not silent, is told by the system's probes, which begin after a minute.
 */
export async function patientRequests(address: string) {
  const dispatcher = (await findDispatcher(address)).compose(
    (dispatch) => (options, handler) => dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler),
  );
  return { fetchOptions: { dispatcher }, timeout: FOR_EVER_MS };
}
