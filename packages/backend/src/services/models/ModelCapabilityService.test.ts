/*
 * Runs the capability probe against HTTP servers on this machine and compares the records it
 * answers. The first two tests script a model through start, which also captures the log and hands
 * out a ready entry. The checks of one probe run at the same time, so scripted answers are matched
 * by the shape of a request and not by its arrival. The later tests need no scripted model: they
 * cover entries refused early, the fallback to the model list and the address of that list.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { mock, type TestContext, test } from 'node:test';
import type { ModelRequestBody } from '@tovrel/testing/model/modelRequestRules.ts';
import { type AnswerPart, Pause, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { buildModelsEndpoint, ModelCapabilityService } from './ModelCapabilityService.ts';

/**
 * Tells the tool-choice request from the others, as the order in which concurrent checks arrive is
 * not fixed.
 */
const asksForTools = (body: { tools?: unknown }) => body.tools !== undefined;
const asksForSchema = (body: { response_format?: unknown }) => body.response_format !== undefined;

async function start(t: TestContext) {
  const logged = mock.method(console, 'log', () => {});
  const endpoint = await startScriptedModel({ apiKey: 'a-secret-key' });
  // Returning the promise of close makes the runner wait until the endpoint is down.
  t.after(() => {
    logged.mock.restore();
    return endpoint.close();
  });
  const { apiKey, baseUrl } = endpoint;
  // Reads the calls when it is invoked, so it has to be called after the probe to see the probe's
  // lines.
  const log = () => JSON.stringify(logged.mock.calls.map((call) => call.arguments));
  // The blanks around the key show that the probe trims it before use.
  return { endpoint, log, item: { model: 'fake-main', apiKey: ` ${apiKey} `, baseUrl } };
}

test('a capable endpoint passes every check, and its streams are not read to the end', async (t) => {
  const { endpoint, item } = await start(t);
  const endless: AnswerPart[] = ['O', new Pause(), 'K'];
  // The value false still counts as support: the check wants a boolean in the right place and
  // ignores which one it is.
  endpoint.expect('{"ok":false}', { when: asksForSchema });
  // Two answers, one for the text check and one for the image check, which both stream.
  for (let count = 0; count < 2; count++) endpoint.expect(endless, { when: (body) => body.stream === true });
  // The scripted call holds this same object, so the id that readProbeId writes into it later
  // becomes part of the answer.
  const args = { probe_id: '' };
  const readProbeId = (body: ModelRequestBody) => {
    // The id differs on each run and stands in quotes in the question, so it can only be learned
    // from the request.
    args.probe_id = /"(probe_\w+)"/.exec(String(body.messages[0]?.content))?.[1] ?? '';
    return asksForTools(body);
  };
  endpoint.expect([{ call: 'capability_probe_forced_tool', args }], { when: readProbeId });

  // The time of the test varies from run to run and is left out of the comparison.
  const { testedAt, ...record } = await new ModelCapabilityService().probe(item);
  assert.deepEqual(record, {
    imageInputs: true,
    textOutputs: true,
    supportsStructuredOutput: true,
    supportsObjectToolChoice: true,
    ok: true,
  });
  const streamed = endpoint.requests.filter((request) => request.body.stream);
  // Both checks are content with the first piece, so the test ends once their requests have been
  // given up.
  await Promise.all(streamed.map((request) => request.abandoned));
});

test('every failure lands in the record, and the key nowhere', async (t) => {
  const { endpoint, item, log } = await start(t);
  // The refusal repeats the key, as the masking has to be seen at work on it.
  const refusal: AnswerPart = { status: 400, error: { message: `no such key: ${endpoint.apiKey}` } };
  endpoint.expect([new Pause()], { when: asksForSchema });
  endpoint.expect([{ call: 'capability_probe_decoy_tool', args: {} }], { when: asksForTools });
  // Text and image get the same refusal, so it does not matter which of them arrives first.
  endpoint.expect([refusal]).expect([refusal]);

  // Shortens one limit; the other checks keep their defaults.
  const record = await new ModelCapabilityService({ structured: 300 }).probe(item);
  assert.equal(record.ok, true);
  assert.equal(record.textOutputs, false);
  // The parts follow the order of the checks in the record, not the order in which they failed.
  // The model list passed and adds no part.
  assert.deepEqual(record.error?.split(' | '), [
    'image: 400 no such key: [REDACTED:API_KEY]',
    'structured_output: Timeout after 300ms',
    'tool_choice_object: Model returned unexpected tool calls (capability_probe_decoy_tool) instead of forced tool "capability_probe_forced_tool".',
    'text: 400 no such key: [REDACTED:API_KEY]',
  ]);
  assert.match(log(), /Probe result/);
  assert.ok(!log().includes(endpoint.apiKey));
});

test('an entry that cannot work is told so without a request', async () => {
  const service = new ModelCapabilityService();
  assert.match((await service.probe({ model: '', apiKey: 'k' })).error!, /^Missing model name$/);
  assert.match((await service.probe({ model: 'm', apiKey: ' ' })).error!, /^Missing or empty apiKey/);
});

test('the model list decides about an endpoint that does not chat', async (t) => {
  t.after(() => mock.restoreAll());
  mock.method(console, 'log', () => {});
  // A list that is empty or unreadable proves nothing against the model; one that names only other
  // models does.
  const cases: { status: number; body: string; error?: string }[] = [
    { status: 200, body: '{"data":[]}' },
    { status: 200, body: 'no JSON' },
    { status: 200, body: '{"data":[{"id":"m"}]}' },
    { status: 200, body: '{"data":[{"id":"other"}]}', error: 'Model "m" not found in /v1/models' },
    { status: 403, body: '', error: 'HTTP 403 Forbidden' },
  ];
  for (const { status, body, error } of cases) {
    const server = createServer((request, response) => {
      // The 500 for any other path makes the text check fail, which is what brings the model list
      // into play.
      response.writeHead(request.url === '/v1/models' ? status : 500).end(body);
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    // Mode "on" is taken at its word, so structured output counts as supported although chat
    // requests get a 500.
    const probed = { model: 'm', apiKey: 'a-secret-key', baseUrl, structuredOutputMode: 'on' as const };
    const record = await new ModelCapabilityService().probe(probed);
    server.close();
    assert.equal(record.ok, error === undefined);
    assert.equal(record.supportsStructuredOutput, true);
    // The result of the model list comes last in the joined text, so whatever follows its label is
    // that message alone, or undefined when the list raised no objection.
    assert.equal(record.error?.split(' | active: ')[1], error);
  }
});

test('the model list stands beside the chat path', () => {
  // Covers surplus slashes, outer blanks, an upper-case version segment, an empty address and a
  // full chat path whose query must survive.
  const cases = [
    ['http://host/V1//', 'http://host/V1/models'],
    [' http://host/api ', 'http://host/api/v1/models'],
    ['', 'https://api.openai.com/v1/models'],
    ['http://host/openai/v1/chat/completions?api-version=1', 'http://host/openai/v1/models?api-version=1'],
  ] as const;
  for (const [baseUrl, expected] of cases) assert.equal(buildModelsEndpoint(baseUrl), expected);
});
