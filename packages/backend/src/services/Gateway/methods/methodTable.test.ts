/*
 * Runs the gateway's methods end to end: a test starts its own gateway with `startGateway`,
 * connects a client and compares answers, refusals and pushes. Bridges passed as options replace
 * the default services, so a test can take a capability away or record what reaches it.
 * `client.request` gives the whole answer with `ok` and `error`, while `client.call` gives the
 * result alone. Long case tables run one after another over a single connection, so a refused
 * request must leave that connection usable. Where a test also holds a service such as
 * `settingsService`, it reads the server's own state past the gateway to see what a client is not
 * shown.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  CORE_METHODS,
  DESCRIBE_METHOD,
  type DescribePayload,
} from '@tovrel/shared/gateway/methodRegistry.ts';
import { OBSERVABILITY_METHODS } from '@tovrel/shared/gateway/observabilityMethods.ts';
import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { startGateway } from '@tovrel/testing/startGateway.ts';
import { OPS_METHOD_INFO } from './opsMethods.ts';

/**
 * The general refusal for a method whose bridge or operation is absent. `terminal:write` words its
 * own refusal, so its case spells the text out.
 */
const unavailable = (method: string) => `${method} is not available on this websocket gateway.`;

test('a request that cannot be served says why, and changes nothing', async (t) => {
  // The terminal bridge has `kill` and nothing else, which makes `terminal:write` unavailable
  // while `terminal:kill` gets through and fails with the bridge's own error.
  const { connect, terminalService } = await startGateway(t, {
    filesystemBridge: undefined,
    terminalBridge: { kill: () => Promise.reject(new Error('No.')) },
    opsBridge: { collabList: () => ({ sessions: [] }) },
  });
  const client = await connect();
  // Several cases pin an order or a boundary. `constructor` would be found on any plain object, so
  // a lookup that follows prototypes would take it for a method. `opsx` lies outside the
  // operations area because the prefix includes the colon, whereas `ops:` lies inside it and names
  // nothing. `filesystem:list` with a numeric `dirPath` still answers METHOD_NOT_FOUND, so
  // availability is settled before parameters are read. In `images[1]` the index counts from zero:
  // the second attachment id is a blank.
  const cases: [method: string, params: unknown, code: string, message: string][] = [
    ['gateway:nothing', {}, 'UNKNOWN_METHOD', 'Unsupported websocket method: gateway:nothing'],
    ['constructor', {}, 'UNKNOWN_METHOD', 'Unsupported websocket method: constructor'],
    ['opsx', {}, 'UNKNOWN_METHOD', 'Unsupported websocket method: opsx'],
    ['ops:constructor', {}, 'METHOD_NOT_FOUND', 'Unknown ops method: ops:constructor'],
    ['ops:', {}, 'METHOD_NOT_FOUND', 'Unknown ops method: ops:'],
    ['observability:apmSummary', {}, 'METHOD_NOT_FOUND', unavailable('observability:apmSummary')],
    ['filesystem:list', { dirPath: 5 }, 'METHOD_NOT_FOUND', unavailable('filesystem:list')],
    [
      'terminal:write',
      null,
      'METHOD_NOT_FOUND',
      'Terminal write is not available on this websocket gateway.',
    ],
    ['terminal:kill', { terminalId: 't' }, 'INTERNAL_ERROR', 'No.'],
    ['session:get', null, 'BAD_REQUEST', 'Missing or invalid parameter: sessionId'],
    ['session:get', { sessionId: 'x' }, 'NOT_FOUND', 'Session not found: x'],
    ['history:search', { query: '' }, 'BAD_REQUEST', 'Missing or invalid parameter: query'],
    ['agent:startTask', { sessionId: 's', userInput: 42 }, 'BAD_REQUEST', 'Missing user input payload.'],
    [
      'agent:startTaskAsync',
      { sessionId: 's', userInput: '', options: 'fast' },
      'BAD_REQUEST',
      'Invalid start task options.',
    ],
    [
      'agent:startTask',
      { sessionId: 's', userText: 'x', options: { startMode: 'queue' } },
      'BAD_REQUEST',
      'options.startMode must be "normal" or "inserted".',
    ],
    [
      'agent:startTask',
      { sessionId: 's', userInput: { images: [{ attachmentId: 'a' }, { attachmentId: ' ' }] } },
      'BAD_REQUEST',
      'images[1] requires attachmentId.',
    ],
    [
      'agent:replyCommandApproval',
      { approvalId: 'a', decision: 'ALLOW' },
      'BAD_REQUEST',
      'decision must be "allow" or "deny".',
    ],
    [
      'agent:deleteChatSessions',
      { sessionIds: ['', 5] },
      'BAD_REQUEST',
      'sessionIds must be a non-empty string array.',
    ],
    ['agent:loadChatSession', { sessionId: 's' }, 'BAD_REQUEST', 'Missing or invalid parameter: id'],
    ['agent:exportHistory', { sessionId: 's' }, 'INTERNAL_ERROR', 'Session with ID s not found'],
    ['system:saveImageAttachment', {}, 'BAD_REQUEST', 'payload must be an object.'],
    ['models:setActiveProfile', { profileId: 'p' }, 'BAD_REQUEST', 'Profile not found: p'],
    ['skills:setEnabled', { name: 's', enabled: 'true' }, 'BAD_REQUEST', 'enabled must be boolean.'],
    ['skills:delete', { fileName: '../mcp.json' }, 'INTERNAL_ERROR', 'Skill file "../mcp.json" not found'],
    ['memory:append', { note: ' ' }, 'BAD_REQUEST', 'note must be a non-empty string.'],
    [
      'settings:addCommandPolicyRule',
      { listName: 'allow', rule: 'ls' },
      'BAD_REQUEST',
      'listName must be one of allowlist|denylist|asklist.',
    ],
    ['settings:set', { settings: [] }, 'BAD_REQUEST', 'Missing or invalid parameter: settings'],
    [
      'settings:set',
      { settings: { recursionLimit: 3, commandPolicyMode: 'strict' } },
      'BAD_REQUEST',
      'commandPolicyMode must be "safe", "standard", or "smart" when provided.',
    ],
    [
      'settings:set',
      { settings: { recursionLimit: 3, connections: { ssh: { host: 'h' } } } },
      'BAD_REQUEST',
      'connections.ssh must be a list.',
    ],
    [
      'settings:set',
      { settings: { recursionLimit: 3, models: [] } },
      'BAD_REQUEST',
      'models must be an object.',
    ],
    [
      'settings:set',
      { settings: { recursionLimit: 3, gateway: { ws: {} } } },
      'INTERNAL_ERROR',
      'settings.gateway.ws is not configurable via websocket RPC.',
    ],
    ['settings:restoreBackup', { name: 'x' }, 'BAD_REQUEST', 'no backup named "x"'],
    ['settings:import', { content: '[1]' }, 'BAD_REQUEST', 'settings content must be a JSON object'],
  ];
  // `ok` and `error` are compared as a whole, so an additional field in the error would fail the
  // case as well.
  for (const [method, params, code, message] of cases) {
    const { ok, error } = await client.request(method, params);
    assert.deepEqual({ ok, error }, { ok: false, error: { code, message } });
  }
  // The same connection still serves a valid call after all the refusals.
  assert.deepEqual(await client.call('ops:collabList'), { sessions: [] });
  assert.equal(terminalService.getDisplayTerminals().length, 0);
  // Refused `settings:set` documents carried a valid `recursionLimit` of 3 beside the bad field.
  // Reading 200 here shows that a document is refused whole, not applied up to its first mistake.
  assert.equal((await client.call<BackendSettings>('settings:get')).recursionLimit, 200);
  await client.close();
});

test('parameters of tabs and files are read in their order and within their bounds', async (t) => {
  const { connect } = await startGateway(t);
  const client = await connect();
  // When more than one parameter is wrong, the message tells which is read first. `{ cols: 80.5 }`
  // is refused for the absent `terminalId`, not for the fraction, and `cols: 1` passes so that the
  // text in `rows` is what fails. A value of the wrong type is "missing or invalid"; an integer
  // beyond the bounds, such as 0 columns or 1e9 rows, is "out of range".
  const cases: [method: string, params: object, message: string][] = [
    ['terminal:resize', { terminalId: 't', cols: 0, rows: 0 }, 'Parameter out of range: cols'],
    ['terminal:resize', { terminalId: 't', cols: 1, rows: '1' }, 'Missing or invalid parameter: rows'],
    ['terminal:resize', { cols: 80.5 }, 'Missing or invalid parameter: terminalId'],
    ['terminal:createTab', { config: { rows: 1e9 } }, 'Parameter out of range: rows'],
    [
      'terminal:createTab',
      { config: { type: 'ssh', host: 'h', jumpHost: { host: 5 } } },
      'config.host must be string when provided.',
    ],
    ['terminal:createTab', { config: { type: 'ssh', host: 'h' } }, 'Missing or invalid parameter: username'],
    ['terminal:createTab', { config: { type: 'winrm' } }, 'Missing or invalid parameter: host'],
    ['terminal:createTab', { config: { type: 'serial' } }, 'Missing or invalid parameter: path'],
    ['terminal:getBufferDelta', { terminalId: 't', fromOffset: -1 }, 'Parameter out of range: fromOffset'],
    ['terminal:writePaths', { terminalId: 't', paths: ['a', 3] }, 'paths must be string array.'],
    ['terminal:setSelection', { terminalId: 't' }, 'selectionText must be string.'],
    ['filesystem:list', { terminalId: 't', dirPath: 5 }, 'dirPath must be string when provided.'],
    [
      'filesystem:readTextFile',
      { terminalId: 't', filePath: 'f', maxBytes: 0 },
      'maxBytes must be a positive integer when provided.',
    ],
    [
      'filesystem:writeTextFile',
      { terminalId: 't', filePath: 'f', content: null },
      'Missing or invalid parameter: content',
    ],
    [
      'filesystem:deletePath',
      { targetPath: 'f', recursive: 'yes' },
      'Missing or invalid parameter: terminalId',
    ],
    [
      'filesystem:deletePath',
      { terminalId: 't', targetPath: 'f', recursive: 'yes' },
      'recursive must be boolean when provided.',
    ],
  ];
  // A complete transfer request; each change below spoils one field of it, so the refusal can come
  // from that field alone.
  const transfer = { sourceTerminalId: 's', targetTerminalId: 't', targetDirPath: '/', sourcePaths: ['a'] };
  // Null does not count as absent for `origin` and `transferId`, and an empty `conflictStrategy`
  // is a wrong choice, not a missing one.
  const transferCases: [changes: object, message: string][] = [
    [{ sourcePaths: [1] }, 'sourcePaths must be string[].'],
    [{ origin: null }, 'origin must be "user" or "agent" when provided.'],
    [{ mode: 'link' }, 'mode must be "copy" or "move" when provided.'],
    [{ transferId: null }, 'transferId must be string when provided.'],
    [{ conflictStrategy: '' }, 'conflictStrategy must be "error", "overwrite", or "rename" when provided.'],
  ];
  // `changes` is spread last so that it replaces the good value.
  for (const [changes, message] of transferCases) {
    cases.push(['filesystem:startTransfer', { ...transfer, ...changes }, message]);
  }
  for (const [method, params, message] of cases) {
    assert.deepEqual((await client.request(method, params)).error, { code: 'BAD_REQUEST', message });
  }
  await client.close();
});

test('the gateway describes its methods and marks those that it cannot serve', async (t) => {
  // An empty tools bridge still lacks every operation, so the `tools:` methods must be marked just
  // as if there were no bridge. The operations bridge can do one thing, which leaves one `ops:`
  // method unmarked.
  const { connect } = await startGateway(t, { toolsBridge: {}, opsBridge: { collabList: () => null } });
  const client = await connect();
  const describe = (params?: object) =>
    client.call<DescribePayload & { total: number }>('gateway:describe', params);
  const names = async (params: object) => (await describe(params)).methods.map(({ name }) => name);

  // A category that is no text and an empty prefix narrow nothing, so this is the whole catalogue.
  const { methods, count, total } = await describe({ category: 5, prefix: '' });
  const namesOf = (list: readonly { name: string }[]) => list.map(({ name }) => name);
  const core = namesOf([...CORE_METHODS, DESCRIBE_METHOD]);
  const operationNames = namesOf(OPS_METHOD_INFO);
  // The order is part of the check: core methods, then the describe method, then the observability
  // area, then the operations area.
  const all = [...core, ...OBSERVABILITY_METHODS, ...operationNames];
  assert.deepEqual(namesOf(methods), all);
  assert.deepEqual([count, total], [all.length, all.length]);
  // Served methods carry no `available` field at all, hence the comparison with `false`; a test
  // for a falsy value would pick them up too.
  const missing = namesOf(methods.filter(({ available }) => available === false));
  assert.deepEqual(missing, [
    ...core.filter((name) => name.startsWith('tools:')),
    ...OBSERVABILITY_METHODS,
    ...operationNames.filter((name) => name !== 'ops:collabList'),
  ]);
  // The mark has to agree with what a call does. No parameters are sent, so a method that read
  // them before looking at its bridge would answer BAD_REQUEST here.
  for (const method of missing) {
    assert.equal((await client.request(method)).error?.code, 'METHOD_NOT_FOUND', method);
  }
  // A category is not a name prefix: `gateway:createSession` and `history:search` belong to
  // `session` too.
  assert.deepEqual(await names({ category: 'session' }), [
    'gateway:createSession',
    'session:list',
    'history:search',
    'session:get',
  ]);
  // Category and prefix apply together.
  assert.deepEqual(await names({ category: 'agent', prefix: 'agent:delete' }), [
    'agent:deleteChatSession',
    'agent:deleteChatSessions',
  ]);
  // `count` is the size of the filtered list and `total` that of the whole catalogue.
  const operations = await describe({ category: 'observability', prefix: 'ops:' });
  assert.deepEqual([operations.count, operations.total], [OPS_METHOD_INFO.length, all.length]);
  // Strict deep equality also proves that no `available` key is present on a served method, not
  // even an undefined one.
  assert.deepEqual(operations.methods[3], {
    name: 'ops:collabList',
    category: 'observability',
    description: 'List sessions with operators and current holder.',
    since: '3.8.1',
  });
  await client.close();
});

test('a client opens tabs, types into them, reads on from an offset, and moves files', async (t) => {
  const { connect, directory } = await startGateway(t);
  const client = await connect();
  const openTab = () => client.call<{ id: string }>('terminal:createTab', { config: {} });
  // Both requests are under way at once, so an id picked from the tabs already open could be given
  // out twice.
  const [first, second] = await Promise.all([openTab(), openTab()]);
  assert.notEqual(first.id, second.id, 'two tabs opened at the same moment');

  const terminalId = first.id;
  // The shell has to do the sum. The terminal also echoes the typed line, but that reads `$((40 +
  // 2))-ready`, so `42-ready` can come only from the command having run.
  await client.call('terminal:write', { terminalId, data: 'echo $((40 + 2))-ready\n' });
  let text = '';
  // Polls until the output is there. A delta holds the text after `fromOffset`, and its `offset`
  // is where the next read starts, so the pieces join without gap or repetition even when
  // `42-ready` is split between two reads.
  for (let fromOffset = 0; !text.includes('42-ready'); ) {
    const delta = await client.call<{ data: string; offset: number }>('terminal:getBufferDelta', {
      terminalId,
      fromOffset,
    });
    text += delta.data;
    fromOffset = delta.offset;
  }

  // Umlauts in both the name and the content show that neither is damaged on the way to the disk
  // and back.
  const filePath = join(directory, 'größe.txt');
  await client.call('filesystem:writeTextFile', { terminalId, filePath, content: 'zwölf' });
  const read = await client.call<{ contentBase64: string }>('filesystem:readFileBase64', {
    terminalId,
    filePath,
  });
  assert.equal(Buffer.from(read.contentBase64, 'base64').toString(), 'zwölf');
  // Empty content is a valid write that empties the file, not a missing parameter.
  for (const [method, content] of [
    ['filesystem:writeFileBase64', { contentBase64: '' }],
    ['filesystem:writeTextFile', { content: '' }],
  ] as const) {
    await client.call(method, { terminalId, filePath, ...content });
    assert.equal(readFileSync(filePath, 'utf8'), '', method);
    // Fills the file again, past the gateway, so that the next method has something to empty.
    writeFileSync(filePath, 'elf');
  }
  const listing = await client.call<{ entries: { name: string }[] }>('filesystem:list', {
    terminalId,
    dirPath: directory,
  });
  assert.ok(listing.entries.some(({ name }) => name === 'größe.txt'));

  await client.call('terminal:kill', { terminalId });
  // One tab is left now. Its protection is checked before the id is looked up, so even an unknown
  // id gets this message instead of NOT_FOUND.
  const { error } = await client.request('terminal:kill', { terminalId: 'no such tab' });
  assert.equal(error?.message, 'Cannot close the last terminal tab.');
  const { terminals } = await client.call<{ terminals: { id: string }[] }>('terminal:list');
  assert.deepEqual(
    terminals.map(({ id }) => id),
    [second.id],
  );
  assert.notEqual((await openTab()).id, terminalId, 'another client may still type into the closed one');
  // Writing and reading refuse a closed tab alike, and with NOT_FOUND, which tells a client that
  // the tab is gone and not that its request was malformed.
  for (const [method, params] of [
    ['terminal:write', { data: 'y\n' }],
    ['terminal:writePaths', { paths: ['/tmp'] }],
    ['terminal:getBufferDelta', { fromOffset: 0 }],
  ] as const) {
    const answer = await client.request(method, { terminalId, ...params });
    assert.deepEqual(answer.error, { code: 'NOT_FOUND', message: `Terminal not found: ${terminalId}` });
  }
  // What is typed into a tab that is still being opened waits for it.
  const opened = client.call('terminal:createTab', { config: { id: 'mine' } });
  // Sent without waiting for `opened`, so the write can reach the gateway while the tab is still
  // being made.
  await client.call('terminal:write', { terminalId: 'mine', data: 'echo $((40 + 3))-ready\n' });
  await opened;
  // This time the output is awaited as a push. Other pushes may have no `data`, hence the fallback
  // to an empty text.
  await client.push<{ data?: string } | undefined>((output) => /43-ready/.test(output?.data ?? ''));

  // Behind a number that is too high to count on, the next free one would be looked for without end.
  const id = `local-${'9'.repeat(20)}`;
  // Twenty nines become 1e20 as a number, where adding 1 gives 1e20 again, so a search that counts
  // upwards from there would stay on the same id.
  await client.call('terminal:createTab', { config: { id } });
  await client.call('terminal:kill', { terminalId: id });
  const last = await Promise.all([openTab(), openTab()]);
  assert.notEqual(last[0].id, last[1].id);
  await client.close();
});

/**
 * Shared by the connection and its jump host, so the two differ only in what each adds.
 */
const endpoint = { host: 'h', port: 22, username: 'ops', authMethod: 'password' } as const;
/**
 * Every credential here begins with `secret-`, which lets a single pattern find any of them in
 * whatever a client receives.
 */
const secretSettings: SettingsPatch = {
  models: {
    items: ['a', 'b'].map((id) => ({
      id,
      name: id,
      model: id,
      apiKey: `secret-${id}`,
      baseUrl: '',
      maxTokens: 1,
      structuredOutputMode: 'auto',
      supportsStructuredOutput: false,
      supportsObjectToolChoice: false,
    })),
    profiles: [{ id: 'p', name: 'p', globalModelId: 'a' }],
    activeProfileId: 'p',
  },
  connections: {
    ssh: [
      {
        ...endpoint,
        id: 's',
        name: 's',
        password: 'secret-ssh',
        jumpHost: { ...endpoint, privateKey: 'secret-key' },
      },
    ],
  },
  trelk: { ingestToken: 'secret-ingest' },
};

test('no credential leaves the server, and a document that comes back masked keeps them all', async (t) => {
  const { connect, settingsService, gatewayService } = await startGateway(t);
  // Set on the service directly, so the plain values never pass through the client.
  settingsService.setSettings(secretSettings);
  const before = settingsService.getSettings();
  const client = await connect();
  const seen = await client.call<BackendSettings>('settings:get');
  assert.equal(seen.connections.ssh[0]?.jumpHost?.privateKey, '(hidden)');
  // A credential that was never set stays absent; a mask in its place would claim that there is
  // one.
  assert.equal(seen.connections.ssh[0]?.passphrase, undefined);

  const [a, b] = seen.models.items;
  // Mixes the ways a model can come back: `b` moved to the front with a new key, `a` moved behind
  // it with its mask, and a copy of `a` under the unknown id `c`. `gateway` is cleared because
  // `settings:set` refuses a document that holds `gateway.ws`.
  const reordered = {
    ...seen,
    gateway: undefined,
    models: { ...seen.models, items: [{ ...b!, apiKey: 'new' }, a!, { ...a!, id: 'c' }] },
  };
  const answers: unknown[] = [seen, await client.call('settings:set', { settings: reordered })];
  const keys = settingsService.getSettings().models.items.map(({ id, apiKey }) => [id, apiKey]);
  // A mask is resolved by id, not by position: `a` gets its key back at index 1. Nothing is stored
  // for `c`, so it ends with an empty key rather than with the mask text or the key of `a`.
  assert.deepEqual(keys, [
    ['b', 'new'],
    ['a', 'secret-a'],
    ['c', ''],
  ]);
  // The import takes the masked document as JSON text and must put the stored credentials back as
  // well. `debugMode` is changed to show that the document was really applied.
  await client.call('settings:import', { content: JSON.stringify({ ...seen, debugMode: true }) });
  const { connections, models, trelk, debugMode } = settingsService.getSettings();
  assert.deepEqual({ connections, trelk }, { connections: before.connections, trelk: before.trelk });
  assert.deepEqual([models.items[0]?.apiKey, debugMode], ['secret-a', true]);

  const desktopPushes: unknown[] = [];
  // A desktop transport beside the websocket client shows that masking depends on who receives the
  // settings. It is registered after the earlier changes, so it sees only what is pushed from here
  // on.
  gatewayService.registerTransport({
    id: 'window',
    type: 'desktop',
    // Keeps the settings pushes and drops every other channel.
    send: (channel, data) => void (channel === 'settings:updated' && desktopPushes.push(data)),
    emitEvent: () => {},
    sendUIUpdate: () => {},
  });
  answers.push(await client.call('agentSettings:saveCurrent'), await client.call('settings:export'));
  // Covers the answers collected on the way and every push the client has had so far.
  assert.doesNotMatch(JSON.stringify([answers, client.pushes]), /secret-/);
  // Without a settings push the check above would have proved nothing about pushes.
  assert.ok(client.pushes.some(({ channel }) => channel === 'settings:updated'));
  assert.match(JSON.stringify(desktopPushes), /secret-ssh/, 'windows get the plain document');
  await client.close();
});

test('a saved connection opens from its masked copy, and only at its own address', async (t) => {
  const opened: unknown[] = [];
  const { connect, settingsService } = await startGateway(t, {
    terminalBridge: {
      // Records the configuration as it arrives at the bridge, which is after the gateway has
      // dealt with the masks.
      createTab(config) {
        opened.push(config);
        return { id: 't' };
      },
    },
  });
  settingsService.setSettings(secretSettings);
  const client = await connect();
  const { connections } = await client.call<BackendSettings>('settings:get');
  // What a client would send to open a saved connection: the masked copy with a `type` added.
  const config = { ...connections.ssh[0], type: 'ssh' };
  await client.call('terminal:createTab', { config });
  // Each change touches one part of the address, and any one of them must be enough to withhold
  // the password.
  const changes = [{ host: 'elsewhere' }, { port: 2222 }, { username: 'root' }];
  for (const change of changes) {
    await client.call('terminal:createTab', { config: { ...config, ...change } });
  }
  const saved = settingsService.getSettings().connections.ssh[0];
  // The unchanged copy arrives with the stored password. At another host, port or user the
  // password is empty, so a client cannot have it sent elsewhere. The jump host keeps its key in
  // all four, because its own address did not change.
  assert.deepEqual(opened, [
    { ...saved, type: 'ssh' },
    ...changes.map((change) => ({ ...saved, type: 'ssh', ...change, password: '' })),
  ]);
  await client.close();
});

test('stored conversations are found, opened and exported', async (t) => {
  const { connect, chatHistoryService, directory } = await startGateway(t);
  const message = { type: 'human', data: { content: 'disk is full' } };
  chatHistoryService.saveSession({
    id: 's',
    title: 'Disks',
    messages: new Map([['m', message]]),
    lastCheckpointOffset: 0,
  });
  const client = await connect();
  const { sessions } = await client.call<{ sessions: { sessionId: string }[] }>('history:search', {
    query: 'disk',
  });
  assert.deepEqual(
    sessions.map(({ sessionId }) => sessionId),
    ['s'],
  );
  const loaded = await client.call<{ messages: object }>('agent:loadChatSession', { id: 's' });
  // Messages are stored in a Map, which JSON cannot carry, so they arrive as an object keyed by
  // message id.
  assert.deepEqual(loaded.messages, { m: message });
  // An unknown id is answered with null here, while `session:get` and `agent:exportHistory` refuse
  // one with an error.
  assert.equal(await client.call('agent:loadChatSession', { id: 'x' }), null);
  const document = await client.call<Record<string, unknown>>('agent:exportHistory', {
    sessionId: 's',
    mode: 'markdown',
  });
  // The mode `markdown` that was asked for is not known, and the export falls back to `detailed`
  // without refusing.
  assert.deepEqual(
    [document.mode, document.title, document.backendMessages],
    ['detailed', 'Disks', [{ messageId: 'm', messageType: 'human', messageData: message }]],
  );

  // Called without parameters, which must be enough.
  await client.call('skills:create');
  // Empty content is allowed and clears the memory, so the note that follows is all that the
  // search can find.
  await client.call('memory:setContent', { content: '' });
  await client.call('memory:append', { note: 'The disk of db1 fills up on Mondays.' });
  assert.match(readFileSync(join(directory, 'memory.md'), 'utf8'), /Mondays/);
  // The two words do not stand side by side in the note, so the search has to match them singly
  // and not as a phrase.
  const hits = await client.call<{ results: { text: string }[] }>('memory:search', { query: 'disk db1' });
  assert.equal(hits.results[0]?.text, 'The disk of db1 fills up on Mondays.');
  await client.close();
});

test('a dashboard subscription begins with the latest state and ends with its client', async (t) => {
  const subscribers = new Map<string, (state: object) => void>();
  // Settled by the hub itself, because the server learns of the closed connection in its own time.
  const unsubscribed = Promise.withResolvers<void>();
  const { connect } = await startGateway(t, {
    observabilityBridge: {},
    liveDashboard: () => ({
      // Sends a state before the subscription resolves. The state repeats the filter, so the
      // pushed frame also shows that the filter arrived unchanged.
      async subscribe({ id, filter, send }) {
        subscribers.set(id, send);
        send({ filter });
      },
      unsubscribe(id) {
        subscribers.delete(id);
        unsubscribed.resolve();
      },
    }),
  });
  const client = await connect();
  const answer = await client.call<object>('observability:liveDashboardSubscribe', { filter: { host: 'h' } });
  assert.deepEqual(answer, { subscribed: true, subscriberId: [...subscribers.keys()][0] });
  const frame = { type: 'gateway:event', event: 'observability:dashboard', data: { filter: { host: 'h' } } };
  // Nothing is awaited between the answer and this check, so the frame must have come first.
  assert.deepEqual(client.pushes, [frame]);
  await client.close();
  // Without this wait the subscriber could still be in the map when its size is read.
  await unsubscribed.promise;
  assert.equal(subscribers.size, 0);
});
