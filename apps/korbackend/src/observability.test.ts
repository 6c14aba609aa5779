/*
 * Runs a real server per test and checks what its observability methods, agent tools and plugins
 * answer. `start` brings up the server with a scripted model and hands out `callTools`, which
 * queues the model's replies, runs one agent task and reads the tools' answers back from the
 * requests the model recorded. State builds up within a test: pages, costs, recordings and
 * playbook versions stay on the server, so later expectations depend on earlier calls and their
 * order. The restart test passes the first server's data directory and model to a second `start`.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { rootCertificates } from 'node:tls';
import { BUILTIN_TOOL_INFO } from '@tovrel/backend/services/AgentHelper/catalogue/builtInToolInfo.ts';
import { OBSERVABILITY_METHODS } from '@tovrel/shared/gateway/observabilityMethods.ts';
import { type ScriptedModel, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

/**
 * One span that names no service, so the `defaultService` sent along decides where it is counted.
 * Status code 2 is OpenTelemetry's error status, which is why the tool summary below expects
 * `api(1, 1 err)`.
 */
const SPANS = {
  resourceSpans: [
    {
      scopeSpans: [
        { spans: [{ traceId: 't', spanId: 's', endTimeUnixNano: '5000000', status: { code: 2 } }] },
      ],
    },
  ],
};
/**
 * One pod as kubectl prints it. The restart cell holds blanks itself, `7 (2m ago)`, so the row
 * splits into eight words under six headings; the expected `totalRestarts` of 7 shows that the
 * parser has to cope with that.
 */
const PODS = 'NAMESPACE NAME READY STATUS RESTARTS AGE\nshop cart 0/1 CrashLoopBackOff 7 (2m ago) 1d';
/**
 * The target's channel is `none`, which no sender serves: a page under this policy is opened and
 * stays open, but the agent's tool reports that it did not go out.
 */
const POLICY = {
  id: 'night',
  name: 'Night',
  levels: [{ targets: [{ id: 'ada', channel: 'none' }], ackTimeoutMs: 600_000 }],
};
const playbook = (command: string) => ({ name: 'Look', steps: [{ id: 'a', kind: 'command', command }] });

/**
 * A model passed as `running` belongs to whoever started it: only a model started here is closed
 * here. Its list of requests goes on across a server restart, so a test can compare before and
 * after.
 */
async function start(t: TestContext, dataDir = temporaryDirectory(t), running?: ScriptedModel) {
  const model = running ?? (await startScriptedModel());
  if (!running) t.after(() => model.close());
  // The high burst leaves room for the dozens of calls a test sends in quick succession. The
  // master key is the same for every start, so a second server on the same data directory works
  // with the key of the first.
  const env = {
    KORBACKEND_MODEL: 'main',
    KORBACKEND_BASE_URL: model.baseUrl,
    KORBACKEND_API_KEY: model.apiKey,
    TOVREL_SECRETS_MASTER_KEY: 'a master key',
    TOVREL_RATE_LIMIT_BURST: '1000',
  };
  const server = await startServer(t, { dataDir, env });
  const client = await server.connect();

  /** Has the agent call the tools one after another; answers what the model read of each. */
  async function callTools(calls: [string, Record<string, unknown>, ...unknown[]][], userInput = 'Go on') {
    // One reply per call makes the agent run the tools in separate rounds, so a later tool sees
    // what an earlier one stored. The closing "Done." calls no tool and ends the task.
    for (const [call, args] of calls) model.expect([{ call, args }]);
    model.expect('Done.');
    await client.call('agent:startTask', { sessionId: 'chat', userInput });
    // The first request carries the user's input, and each later one ends with the result of the
    // tool just run. Three calls thus make four requests, and the last three end with the answers
    // in call order. `calls` must not be empty, since `slice(-0)` would return every request.
    return model.mainRequests.slice(-calls.length).map(({ body }) => String(body.messages.at(-1)?.content));
  }
  return { server, client, model, callTools };
}

test('every observability method answers through the gateway', async (t) => {
  const { client } = await start(t);
  const called = new Set<string>();
  /** Calls the method and holds its answer, as JSON, against the pattern. */
  async function call(name: string, params: object, expected: RegExp) {
    called.add(`observability:${name}`);
    const { result, error } = await client.request(`observability:${name}`, params);
    // A refusal becomes the text `failed: …`, so one pattern can expect either outcome. Successful
    // answers are matched as JSON, which is why strings appear in quotes and line breaks as `\\n`
    // in the patterns. The cast below is unchecked: `id` and `recordingId` exist only where the
    // method returns them.
    assert.match(error ? `failed: ${error.message}` : JSON.stringify(result), expected, name);
    return result as { id: string; recordingId: string };
  }

  await call('metricsPrometheus', {}, /^""$/);
  await call('dashboardState', {}, /"headline":"All clear · nothing to act on"/);
  await call('monitorStatus', {}, /"publisherWired":true,"terminalCount":1/);
  await call('monitorStatusSummary', {}, /^{"summary":"publisher=wired\\nterminals=1/);
  await call(
    'secretsSet',
    { key: 'db', value: 'hunter22', labels: { env: 'prod' } },
    /^{"ok":true,"key":"db"}$/,
  );
  await call('secretsSet', { key: 'db', value: 5 }, /^failed: secret value must be a non-empty string$/);
  // The negative lookahead at the start fails the match if the stored value appears anywhere in
  // the answer, so the listing may show the key but not the secret. The export and history checks
  // below use the same form.
  await call('secretsList', { labelKey: 'env', labelValue: 'prod' }, /^(?!.*hunter22)\[{"key":"db"/);
  await call('secretsHas', { key: 'db' }, /^{"exists":true}$/);
  await call('secretsDelete', { key: 'db' }, /^{"deleted":true}$/);

  await call('oncallRegisterPolicy', POLICY, /^{"ok":true,"id":"night"}$/);
  await call('oncallListPolicies', {}, /^\[{"id":"night"/);
  const { id: pageId } = await call(
    'oncallPage',
    { incidentId: 'i', policyId: 'night', title: 'Down' },
    /"open"/,
  );
  await call('oncallOpenPages', {}, new RegExp(pageId));
  // The page is moments old and its level waits 600,000 ms, ten minutes, for an acknowledgement,
  // so the tick has nothing to escalate.
  await call('oncallTick', {}, /^\[\]$/);
  await call('oncallAck', { pageId, by: 'ada' }, /"acknowledgedBy":"ada"/);
  await call('oncallResolve', { pageId }, /"status":"resolved"/);

  // Prices must be set before the cost is recorded. Half a million prompt tokens at 1 per million
  // make 0.5, a quarter million completion tokens at 2 per million make another 0.5: together the
  // 1 USD expected below.
  const modelPrices = { default: { promptPer1M: 1, completionPer1M: 2 } };
  await client.call('settings:set', { settings: { cost: { modelPrices } } });
  await call(
    'costRecord',
    { model: 'm', promptTokens: 500_000, completionTokens: 250_000, at: 0 },
    /^{"usd":1}$/,
  );
  await call('costSummary', { at: 0 }, /"totalUsd":1,/);
  // The cap equals the 1 USD already spent at time 0, so the check below also shows that reaching
  // the cap is enough for `deny`. Summary and check pass `at: 0` to look at the period the cost
  // was recorded in.
  await call('costSetBudget', { id: 'day', capUsd: 1, overAction: 'deny' }, /^{"ok":true,"id":"day"}$/);
  // Changes a setting that has nothing to do with costs; the budget must still be listed
  // afterwards.
  await client.call('settings:set', { settings: { debugMode: true } });
  await call('costListBudgets', {}, /^\[{"id":"day"/);
  await call('costCheck', { at: 0 }, /^{"action":"deny"/);
  await call('costRemoveBudget', { id: 'day' }, /^{"removed":true}$/);

  const terminalId = 'local-main';
  const recording = await call('recordingStart', { terminalId, width: 100 }, /^{"recordingId":"/);
  // The terminal echoes the typed line, but that holds only the formula. `42th` can come only from
  // the shell working it out, so finding it proves that the command ran.
  await client.call('terminal:write', { terminalId, data: 'echo $((6*7))th\r' });
  while (
    !JSON.stringify(await client.call('terminal:getBufferDelta', { terminalId, fromOffset: 0 })).includes(
      '42th',
    )
  ) {
    // Taking the pushes out of the queue lets each one wake the loop only once; left in place, old
    // pushes would keep the condition true and the loop would poll without pause. The buffer is
    // read from offset 0 each time, so output split over several pushes is still found whole.
    await client.push(() => client.pushes.splice(0).length > 0);
  }
  // Stopping by terminal may be repeated: the second call finds no running recording and answers
  // `stopped: false`. Stopping by the id of an ended recording is an error instead.
  await call('recordingStopTerminal', { terminalId }, /"stopped":true/);
  await call('recordingStopTerminal', { terminalId }, /^{"recordingId":null,"stopped":false}$/);
  await call('recordingStop', recording, /^failed: recording .* already stopped$/);
  await call('recordingList', {}, /"endedAt":/);
  await call('recordingReplay', recording, /42th/);
  await call('recordingExportCast', recording, /^"{\\"version\\":2,\\"width\\":100,\\"height\\":32/);
  await call('recordingDelete', recording, /^{"deleted":true}$/);

  // Exported before any connection exists, this empty manifest is the baseline. Once the SSH
  // connection is added, the live state has an entity the manifest lacks, which drift reports as
  // `removed`.
  const manifest = await call('gitopsExport', {}, /"entities":\[\]/);
  const ssh = [
    {
      id: 'web',
      name: 'web',
      host: 'web',
      port: 22,
      username: 'ops',
      authMethod: 'password',
      password: 'hunter22',
    },
  ];
  await client.call('settings:set', { settings: { connections: { ssh } } });
  await call('gitopsExport', {}, /^(?!.*hunter22).*connection:ssh:web/);
  await call('gitopsDrift', { manifest }, /"drift":"removed"/);
  await call('gitopsInSync', { manifest }, /^{"inSync":false}$/);
  await call('gitopsReconcile', { manifest }, /^failed: .*applyEntity/);
  await call('playbookLint', { def: {} }, /"severity":"error"/);
  const params = [{ name: 'pw', secret: true, defaultValue: 'hunter22' }];
  // Saving twice under one id makes version 1 with `uptime` and version 2 with `df`. Rolling back
  // to 1 deletes nothing but appends version 3, and the history still has to hide the default of
  // the secret parameter.
  for (const command of ['uptime', 'df'])
    await call('playbookSave', { playbookId: 'p', def: { ...playbook(command), params } }, /"hash"/);
  await call('playbookRollback', { playbookId: 'p', version: 1 }, /^{"version":3/);
  await call('playbookHistory', { playbookId: 'p' }, /^(?!.*hunter22).*rollback to v1/);
  await call('playbookDiff', { playbookId: 'p', a: 1, b: 2 }, /^"--- v1.*df/);
  // An account of an unknown provider is accepted here and fails only during the sync, which lists
  // the error by account instead of failing as a whole and still sets `lastSyncAt`.
  await call('cloudAddAccount', { provider: 'nowhere', accountId: '1' }, /^{"ok":true}$/);
  await call('cloudSync', {}, /^{"added":0,"errors":\[{"account":"nowhere:1"/);
  await call('cloudSummary', {}, /"total":0.*"lastSyncAt":\d/);
  await call('cloudQuery', { state: 'running' }, /^\[\]$/);

  await call('apmIngestSpans', { payload: SPANS, defaultService: 'api' }, /^{"ingested":1}$/);
  // A `null` span must be refused without leaving anything behind: the summary that follows still
  // counts one span.
  await call(
    'apmIngestSpans',
    { payload: { resourceSpans: [{ scopeSpans: [{ spans: [null] }] }] } },
    /^failed: \w/,
  );
  await call('apmSummary', {}, /^{"spans":1,"traces":1,"byService":\[{"service":"api"/);
  await call('demIngestBeacon', { payload: { page: '/' } }, /^{"ingested":true,"id":"rum-/);
  // The page name is a million characters long. The pattern allows about 200 characters of
  // message, so the refusal must not quote its input, and the summary below still counts a single
  // session.
  await call('demIngestBeacon', { payload: { page: '/'.repeat(1e6) } }, /^failed: \w.{0,200}$/);
  await call('demSummary', {}, /^{"sessions":1,/);
  await call('infraCollect', {}, /^failed: infraCollect needs kubectlJson or an injected execKubectl$/);
  await call(
    'infraCollect',
    { kubectlJson: PODS },
    /^{"context":"default","pods":1,"notReady":1,"crashLoop":1}$/,
  );
  await call('infraClusters', {}, /"totalRestarts":7/);
  await call('infraUnhealthy', {}, /^\[\]$/);
  const trace = await call('etwStartTrace', { name: 'net', providers: ['dns'] }, /"providers":\["dns"\]/);
  await call('etwSessions', {}, new RegExp(trace.id));
  await call('etwStopTrace', { sessionId: trace.id }, /^{"commands":\["logman stop/);
  await call('etwStopTrace', { sessionId: 'x' }, /^failed: etw session not found: x$/);
  await call('etwParse', { output: 'Connection from 10.0.0.5' }, /^{"events".*"ip":"10.0.0.5"/);
  await call('dashboardSummary', {}, /^"0 hosts · no open incidents · SLOs healthy"$/);
  await call('liveDashboardState', {}, /"headline":"1 critical · default unhealthy"/);
  await client.call('observability:liveDashboardSubscribe');
  await call('liveDashboardSubscriberCount', {}, /^{"count":1}$/);

  // Fails when a listed method is never called above, or when a called one is not listed.
  // `recordingStopTerminal` is added by hand, and `liveDashboardSubscribe` is absent from `called`
  // because it goes straight through `client`.
  assert.deepEqual(called, new Set([...OBSERVABILITY_METHODS, 'observability:recordingStopTerminal']));
  const described = await client.call<{ methods: { available?: false }[] }>('gateway:describe');
  // Only an explicit `false` counts as unavailable; a method that leaves the flag out passes.
  assert.deepEqual(
    described.methods.filter(({ available }) => available === false),
    [],
  );
});

test('the model is offered every tool once its switch is on, in an order of its own', async (t) => {
  const { client, model } = await start(t);
  const builtIn = Object.fromEntries(BUILTIN_TOOL_INFO.map(({ name }) => [name, true]));
  await client.call('settings:set', { settings: { tools: { builtIn } } });
  model.expect('Hello.');
  await client.call('agent:startTask', { sessionId: 'chat', userInput: 'Hello' });
  const names = model.mainRequests[0]!.body.tools!.map((tool) => tool.function.name);
  // Comparing sets leaves the order out. `create_or_edit` has a switch but is added by hand, so
  // the comparison holds without its being offered to the model.
  assert.deepEqual(new Set(names).add('create_or_edit'), new Set(Object.keys(builtIn)));
  // Each name is mapped to the one offered right after it, which pins the order at two places
  // without fixing the whole list.
  assert.deepEqual(
    ['manage_trigger', 'get_monitor_status'].map((name) => names[names.indexOf(name) + 1]),
    ['import_putty', 'get_live_dashboard'],
  );
});

test('every observability tool answers the model', async (t) => {
  const { client, callTools } = await start(t);
  // Set up through the gateway and read through the tools, so the answers below also show that
  // both work on the same stores.
  await client.call('observability:oncallRegisterPolicy', POLICY);
  await client.call('observability:playbookSave', { playbookId: 'p', def: playbook('df'), comment: 'first' });
  await client.call('observability:costSetBudget', { id: 'day', capUsd: 2.5 });
  await client.call('observability:costRecord', { model: 'm', promptTokens: 5, completionTokens: 3 });
  // The order counts. The failed page stays open for `open_pages` to list, and the rollback adds
  // the v2 that `history` shows. Model `m` has no price, so its 5 and 3 tokens cost $0 and the
  // budget stands at 0%. Values of the wrong kind, such as version 2.5 or two providers for one
  // trace, must come back to the model as a readable message, not end the task.
  const calls: [string, Record<string, unknown>, RegExp][] = [
    ['get_metrics', {}, /^0 hosts · no open incidents · SLOs healthy$/],
    ['get_metrics', { format: 'prometheus' }, /^# no host metrics recorded yet$/],
    ['manage_secret', { action: 'set', key: 'db' }, /^set requires key \+ value\.$/],
    [
      'manage_secret',
      { action: 'set', key: 'db', value: '' },
      /^Parameter validation error for manage_secret: secret value/,
    ],
    [
      'manage_secret',
      { action: 'set', key: 'db', value: 'hunter22', labels: { a: 'b' } },
      /^Stored secret 'db'\.$/,
    ],
    ['manage_secret', { action: 'list' }, /^- db {"a":"b"} \(updated 20.*Z\)$/],
    ['manage_oncall', { action: 'list_policies' }, /^- Night \(night\): 1 level\(s\)$/],
    [
      'manage_oncall',
      { action: 'page', incidentId: 'i', policyId: 'night', title: 'Down', severity: 'sev1' },
      /^on-call error: Page .* did not go out by "none": no paging .* enabled\. It stays open at level 0\.$/,
    ],
    ['manage_oncall', { action: 'open_pages' }, /^- \[sev1\] Down \(level 0, page .*\)$/],
    ['manage_oncall', { action: 'ack', pageId: 'x', by: 'ada' }, /^on-call error: page not found: x$/],
    [
      'get_cost',
      { action: 'summary', period: 'monthly', model: 'm' },
      /^Spend \(monthly\): \$0\.0000 total\.\n {2}m: \$0\.0000 \(5in\/3out\)\nNo price is set for m: counted as \$0\.$/,
    ],
    ['get_cost', { action: 'check' }, /^Budget check → OK \(day=0%\)\.$/],
    ['get_cost', { action: 'list_budgets' }, /^- day: \*\/\* daily cap \$2\.5$/],
    ['manage_recording', { action: 'start', terminalId: 'local-main' }, /^Recording started: /],
    ['manage_recording', { action: 'list' }, /^- .* \(local-main\) \d+ events \[recording\]$/],
    [
      'manage_recording',
      { action: 'replay', recordingId: 'x', fromSec: 1.5 },
      /^recording error: recording not found: x$/,
    ],
    ['manage_gitops', { action: 'export' }, /^Exported manifest: 0 entities, stateHash e3b0c44298fc…$/],
    ['manage_gitops', { action: 'drift', manifest: 0 }, /^drift requires a manifest\.$/],
    [
      'manage_gitops',
      { action: 'in_sync', manifest: '{}' },
      /^gitops error: a StateManifest with an entities array/,
    ],
    ['manage_playbook_version', { action: 'lint', def: {} }, /^- \[error\] .*\n- \[error\] .*$/],
    [
      'manage_playbook_version',
      { action: 'rollback', playbookId: 'p', version: 1 },
      /^Rolled back to v1 → new v2\.$/,
    ],
    [
      'manage_playbook_version',
      { action: 'rollback', playbookId: 'p', version: 2.5 },
      /^Parameter validation error/,
    ],
    ['manage_playbook_version', { action: 'history', playbookId: 'p' }, /^- v1 \(\w{16}\) first\n- v2 /],
    ['get_cloud_inventory', { action: 'sync' }, /^Synced 0 resources\.$/],
    [
      'get_cloud_inventory',
      { action: 'summary' },
      /^Cloud inventory: 0 resources\. By provider: {}\. By state: {}\.$/,
    ],
    ['get_monitor_status', { format: 'report' }, /^{\n {2}"publisherWired": true/],
    ['get_live_dashboard', { action: 'subscribers' }, /^0 dashboard subscriber\(s\) connected\.$/],
    [
      'list_gateway_methods',
      { prefix: 'gateway:d' },
      /^Gateway methods \(1 of \d+, registry v3\.0\.0\):\n.*\(params: category\?:string, prefix\?:string\)$/,
    ],
    ['ingest_apm_spans', {}, /^Ingested 0 APM span/],
    [
      'ingest_apm_spans',
      { payload: SPANS, defaultService: 'api' },
      /^Ingested 1 APM span\(s\) into the trace store\.$/,
    ],
    ['get_apm_summary', {}, /^APM: \d+ spans across \d service\(s\)\. .*api\(1, 1 err\)/],
    [
      'ingest_dem_beacon',
      { payload: { page: '/', lcpMs: 3100, jsErrors: 2 } },
      /^Ingested RUM beacon for \/ \(LCP 3100ms\)\.$/,
    ],
    ['get_dem_summary', {}, /^DEM: 1 sessions across 1 page\(s\)\. \/\(1, 100% err\)$/],
    ['collect_infra', { kubectlJson: PODS }, /^k8s default: 1 pods, 1 not-ready, 1 CrashLoopBackOff\.$/],
    [
      'manage_etw',
      { action: 'start', name: 'my trace!', providers: ['dns'] },
      /created \(dns\)\. Start commands:\nlogman create trace "mytrace-dns"/,
    ],
    ['manage_etw', { action: 'start', name: 'a', providers: ['dns', 'disk'] }, /^Parameter validation error/],
  ];
  const answers = await callTools(calls);
  for (const [index, [name, , expected]] of calls.entries()) assert.match(answers[index]!, expected, name);
});

test('what very many services, pages or versions give to read fits into a chat', async (t) => {
  const { client, callTools } = await start(t);
  for (let index = 0; index < 20; index++) {
    // Twenty names of 2,000 characters make 40,000, more than the 32,768 an answer may have. The
    // number stands in front of the padding, so every name stays distinct and nothing is merged.
    const name = String(index).padEnd(2000, 'x');
    await client.call('observability:apmIngestSpans', { payload: SPANS, defaultService: name });
    await client.call('observability:demIngestBeacon', { payload: { page: name } });
  }
  const comment = 'x'.repeat(40_000);
  await client.call('observability:playbookSave', { playbookId: 'p', def: playbook('df'), comment });
  const answers = await callTools([
    ['get_apm_summary', {}],
    ['get_dem_summary', {}],
    ['manage_playbook_version', { action: 'history', playbookId: 'p' }],
  ]);
  assert.deepEqual(
    answers.map(({ length }) => length),
    [32_768, 32_768, 32_768],
  );
});

test('a secret that went into the vault is gone from the chat and its runs, also after a restart', async (t) => {
  const { server, model, callTools } = await start(t);
  // The quote and the line break are escaped in JSON, so a search for the raw value would miss it
  // in serialized text. The checks look for the tail `of-the-key`, which reads the same in both
  // forms.
  const value = 'first "line"\nof-the-key';
  // Here the value is sent before the vault knows it, so the redaction has to reach back into an
  // earlier message. The filler is 45 times 11 characters, 495 in all: a text shortened a little
  // after that would hold only a piece of the value.
  await callTools([['get_cost', { action: 'check' }]], `${'Keep this. '.repeat(45)}${value}`);
  await callTools([['manage_secret', { action: 'set', key: 'db', value }]], `Store ${value} as db`);
  await server.stop();

  // The same data directory shows what was written to disk, and the same model lets the check
  // below read what the restarted server sends it.
  const restarted = await start(t, server.dataDir, model);
  await restarted.callTools([['manage_secret', { action: 'has', key: 'db' }]]);
  for (const kept of [
    await restarted.client.call('agent:getUiMessages', { id: 'chat' }),
    await restarted.client.call('observability:dashboardState'),
    model.mainRequests.at(-1)?.body.messages,
  ]) {
    assert.match(JSON.stringify(kept), /Store \[REDACTED\] as db/);
    assert.doesNotMatch(JSON.stringify(kept), /of-the-key/);
  }
  assert.doesNotMatch(JSON.stringify(await restarted.client.call('session:list')), /of-the-key/);
});

test('the example plugin gives the agent its tool, beside plugins that misbehave', async (t) => {
  const plugins = join(temporaryDirectory(t), 'plugins');
  cpSync(join(import.meta.dirname, '../../../examples/plugins'), plugins, { recursive: true });
  // Each body becomes a plugin's `register`. `careless` leaves a rejected promise and starts a
  // program that does not exist, `thrower` fails while loading, and `twin` claims the name of the
  // example's tool; none of them may end the server.
  for (const [name, body] of Object.entries({
    careless: `console.log('It runs.'); Promise.reject(new Error('nobody waits')); ctx.spawnProcess('no-such-program');`,
    thrower: `throw new Error('not today');`,
    twin: `ctx.registerTool({ name: 'certificate_expiry', handler: () => 'the wrong one' });`,
  })) {
    mkdirSync(join(plugins, name));
    writeFileSync(join(plugins, name, 'plugin.json'), JSON.stringify({ name, version: '1' }));
    writeFileSync(join(plugins, name, 'index.mjs'), `export function register(ctx) { ${body} }`);
  }
  // Both folders lack a usable manifest, but only the broken one is reported; the empty one is
  // passed over in silence.
  for (const name of ['typo', 'no-plugin']) mkdirSync(join(plugins, name));
  writeFileSync(join(plugins, 'typo', 'plugin.json'), '{');
  const { server, callTools } = await start(t, join(plugins, '..'));
  // The checks below read the output as it stands at that moment, so they have to wait for this
  // line.
  await server.printed('Wired 2 plugin tools from 3 plugins into the agent.');
  // Two parts mean the text was printed exactly once, so the plugin was registered once.
  assert.equal(server.output().split('It runs.').length, 2);
  assert.match(server.output(), /No plugin in .*typo: no valid plugin.json/);
  assert.doesNotMatch(server.output(), /no-plugin/);
  assert.match(server.output(), /Plugin thrower failed to load: not today/);
  const [answer] = await callTools([['certificate_expiry', { pem: rootCertificates[0] }]]);
  // `twin` would answer "the wrong one", so a number of days proves that the example's handler
  // ran. The minus sign is allowed because a bundled root certificate may have expired.
  assert.match(answer!, /"daysLeft": ?-?\d+/);
});
