import type { Agent } from 'undici';

/** The longest time that a timer takes, which is 24 days. */
const FOR_EVER_MS = 2 ** 31 - 1;

let agent: Agent | undefined;

/**
 * How the model library sends requests: a model may read a long conversation, or think, for any time before its next
 * word, and only its user ends that. Node's own `fetch` would after five minutes, and cannot be told otherwise. A
 * connection that is dead, not silent, is told by the system's probes, which begin after a minute.
 */
export async function patientRequests() {
  const { Agent } = await import('undici');
  agent ??= new Agent({ headersTimeout: 0, bodyTimeout: 0 });
  return { fetchOptions: { dispatcher: agent }, timeout: FOR_EVER_MS };
}
