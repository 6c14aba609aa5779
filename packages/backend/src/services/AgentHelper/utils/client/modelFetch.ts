/** The longest time that a timer takes, which is 24 days. */
const FOR_EVER_MS = 2 ** 31 - 1;

/**
 * How the model library sends requests: a model may read a long conversation, or think, for any time before its next
 * word, and only its user ends that. Node's own `fetch` would after five minutes, and is told otherwise only by a
 * dispatcher. This one sends by the usual one, which knows the user's proxy. A connection that is dead, not silent, is
 * told by the system's probes, which begin after a minute.
 */
export async function patientRequests() {
  const { getGlobalDispatcher } = await import('undici');
  const dispatcher = getGlobalDispatcher().compose(
    (dispatch) => (options, handler) => dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler),
  );
  return { fetchOptions: { dispatcher }, timeout: FOR_EVER_MS };
}
