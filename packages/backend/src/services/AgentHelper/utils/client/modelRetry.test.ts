/*
 * Checks how failed model calls are sorted, repeated, handed to another model and reported, with
 * made-up errors in place of a provider. One table puts the same error to isRetryableError and
 * isFailoverEligible, because the two questions can have different answers. The later tests run
 * functions that fail by attempt number or model name and succeed where no failure is listed.
 * Pauses are a few milliseconds at most, apart from one that an abort has to end.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createAbortError } from '../../../../util/async/abort.ts';
import { extractErrorDetails } from './errorDetails.ts';
import { ModelRequestError } from './ModelRequestError.ts';
import { buildFailoverChain, isFailoverEligible, withModelFailover } from './modelFailover.ts';
import { invokeWithRetry, isRetryableError } from './modelRetry.ts';

test('failures are told apart by whether another attempt or another model can help', () => {
  // The message is empty and the code sits on the cause, so a retry is granted only if the
  // searched text takes in the cause's code.
  const withCode = (code: string) => new Error('', { cause: Object.assign(new Error(), { code }) });
  // Several rows hold words for both outcomes and so pin the order of the checks. In '429
  // insufficient_quota' the lasting words win over the status; in 'timeout (finish_reason=length,
  // content_filter)' the finish reasons decide before 'timeout' is looked for. '400 the request
  // timed out' is worth a repeat but not another model.
  const cases: [error: unknown, retried: boolean, failover: string][] = [
    ['fetch failed', true, 'network'],
    ['read ECONNRESET', true, 'unknown-error'],
    ['429 Too Many Requests', true, 'rate-limited'],
    ['429 insufficient_quota', false, 'rate-limited'],
    ['503 Service Unavailable', true, 'provider-5xx'],
    ['the model is overloaded', true, 'model-unavailable'],
    ['401 invalid api key', false, 'auth'],
    ['model_not_found', false, 'unknown-error'],
    ['This request exceeds the maximum context length', false, 'non-failover-error'],
    ['400 the request timed out', true, 'non-failover-error'],
    [createAbortError(), false, 'non-failover-error'],
    [new ModelRequestError('', { status: 503 }), true, 'unknown-error'],
    [withCode('ETIMEDOUT'), true, 'unknown-error'],
    [new ModelRequestError('no luck', { error: { message: 'Rate limit reached' } }), true, 'unknown-error'],
    [new SyntaxError('Unexpected token in "timeout"'), false, 'unknown-error'],
    ['Model stream ended with an empty unusable response (finish_reason=error).', true, 'unknown-error'],
    ['Model stream ended with an empty unusable response (finish_reason=length).', false, 'unknown-error'],
    ['timeout (finish_reason=length, content_filter)', false, 'unknown-error'],
    ['Model stream ended with an empty unusable response (finish_reason=stop).', false, 'unknown-error'],
  ];
  for (const [given, retried, failover] of cases) {
    const error = typeof given === 'string' ? new Error(given) : given;
    assert.equal(isRetryableError(error), retried, String(error));
    assert.equal(isFailoverEligible(error).reason, failover, String(error));
  }
});

test('a transient failure is repeated up to the limit, a lasting one is not', async (t) => {
  const warnings = mock.method(console, 'warn', () => {});
  t.after(() => warnings.mock.restore());
  // An attempt without an entry in the list succeeds, so the list's length sets how many calls
  // fail first.
  const run = async (failures: Error[]) => {
    const attempts: number[] = [];
    const fn = async (attempt: number) => {
      attempts.push(attempt);
      if (failures[attempt]) throw failures[attempt];
      return 'value';
    };
    const outcome = await invokeWithRetry(fn, 4, [0, 0, 0, 0]).catch((error: Error) => error);
    return { attempts, outcome };
  };
  // The numbers show which failure comes out: after four attempts it must be number 3, the last.
  const transient = Array.from({ length: 4 }, (_, index) => new Error(`429 number ${index}`));
  assert.deepEqual(await run(transient), { attempts: [0, 1, 2, 3], outcome: transient[3] });
  assert.deepEqual(await run(transient.slice(0, 1)), { attempts: [0, 1], outcome: 'value' });
  const lasting = new Error('401 unauthorized');
  assert.deepEqual(await run([lasting]), { attempts: [0], outcome: lasting });

  const stop = new AbortController();
  // A pause of 1e9 ms lasts over eleven days, so only the signal can end it. setImmediate runs
  // after the pending promise callbacks, when the first attempt has failed and the wait has begun.
  const stopped = invokeWithRetry(() => Promise.reject(transient[0]), 4, [1e9], stop.signal);
  setImmediate(() => stop.abort());
  await assert.rejects(stopped, { message: 'AbortError' });
});

test('a pause grows to what the provider asks for, within a minute', async () => {
  const pauses: number[] = [];
  // 70_000 is over the limit of 60_000, so the planned 0 ms stay and nothing is announced. 5 is
  // above 0, so attempt 2 is announced with 5 ms. The third failure asks for nothing, and the
  // fourth attempt succeeds.
  const failures = [70_000, 5, undefined].map(
    (retryAfterMs) => new ModelRequestError('429 busy', { ...(retryAfterMs && { retryAfterMs }) }),
  );
  const fn = async (attempt: number) => {
    if (failures[attempt]) throw failures[attempt];
  };
  await invokeWithRetry(fn, 4, [0, 0, 0], undefined, {
    longPause: (attempt, delayMs) => pauses.push(attempt, delayMs),
    loading: () => {},
  });
  assert.deepEqual(pauses, [2, 5]);
});

test('the chain moves on where another model may help', async () => {
  // The empty name and the repeated ones drop out; of the two entries for 'b' the earlier stays,
  // with its label.
  const chain = buildFailoverChain({ model: 'a' }, [
    { model: 'a' },
    { model: 'b', label: 'B' },
    { model: '' },
    { model: 'b' },
    { model: 'c' },
  ]);
  assert.deepEqual(chain, [{ model: 'a' }, { model: 'b', label: 'B' }, { model: 'c' }]);

  const run = (failures: Record<string, string>) =>
    withModelFailover(chain, async ({ model }) => {
      if (failures[model]) throw new Error(failures[model]);
      return `from ${model}`;
    });
  const reasons = (result: Awaited<ReturnType<typeof run>>) => result.attempts.map(({ reason }) => reason);

  const recovered = await run({ a: '401' });
  assert.equal(recovered.usedModel, 'b');
  assert.deepEqual(reasons(recovered), ['auth', undefined]);
  // Model 'b' would answer here, so a single recorded attempt proves that the chain stopped at the
  // refusal.
  const refused = await run({ a: 'maximum context length exceeded' });
  assert.deepEqual(reasons(refused), ['non-failover-error']);
  const exhausted = await run({ a: '503', b: 'quota', c: 'gone' });
  assert.match(String(exhausted.error), /gone/);
  assert.deepEqual(reasons(exhausted), ['provider-5xx', 'rate-limited', 'unknown-error']);
});

test('error details show what the provider said', () => {
  // The stack trace differs between machines, so the comparison ends before it.
  const details = (provider: Record<string, unknown>) =>
    extractErrorDetails(new ModelRequestError('m', { status: 502, error: provider })).split(
      'Stack Trace:',
    )[0];
  assert.equal(details({ metadata: { raw: '{"a":1}' } }), 'Provider Error:\n{\n  "a": 1\n}\n\nStatus: 502\n');
  assert.equal(details({ metadata: { raw: '<html>' } }), 'Provider Error (Raw):\n<html>\n\nStatus: 502\n');
  assert.equal(details({ message: 'no' }), 'Provider Message: no\n\nStatus: 502\n');
  assert.equal(extractErrorDetails('plain'), 'Stack Trace:\nplain');
});
