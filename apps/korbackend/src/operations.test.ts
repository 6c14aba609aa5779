/*
 * Checks that operations data outlives its server and can be reached through the gateway, REST and
 * the agent. Several tests start servers one after another on the same data directory, so the
 * later one can know only what the earlier one left on disk. A scripted model stands in for the
 * provider: its replies are queued before the task starts, and its recorded requests show the
 * prompt and the tool answers.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { OPS_METHODS } from '@tovrel/backend/services/Gateway/methods/opsMethods.ts';
import type { DashboardState } from '@tovrel/shared/observability/dashboard.ts';
import type { ApprovalDecision } from '@tovrel/shared/operations/operations.ts';
import { startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

/**
 * Runs a program from this folder with the same Node binary and resolves to its trimmed output; a
 * non-zero exit rejects. `env` replaces the child's environment instead of adding to it, so the
 * program sees only what the caller passes.
 */
async function run(program: string, argument: string, env: NodeJS.ProcessEnv): Promise<string> {
  const path = join(import.meta.dirname, program);
  return (await promisify(execFile)(process.execPath, [path, argument], { env })).stdout.trim();
}

const CDP = 'Device ID: sw1\nInterface: Gi0/1,  Port ID (outgoing port): Gi0/2';
/**
 * Names no file for the join data, so a default is filled in: `vm.odj` in the gateway's plan,
 * `odj.blob` in that of the agent's tool.
 */
const JOIN = { domain: 'corp', machine: 'vm', dcConnection: 'dc', memberConnection: 'member' };

test('every ops method answers, and the records outlive a kill', async (t) => {
  const first = await startServer(t);
  let client = await first.connect();
  const called = new Set<string>();
  // Compares only the properties named in `expected`. The result is cut down to its `id`, so it
  // can be spread into later parameters or serve as the expected entry of a list. `client` is read
  // at each call, so after the restart the same helper talks to the second server.
  const check = async (name: string, params: object, expected: object) => {
    called.add(`ops:${name}`);
    const result = await client.call<{ id: string }>(`ops:${name}`, params);
    assert.partialDeepStrictEqual(result, expected, name);
    return { id: result.id };
  };
  const output = { connection: 'r1', command: 'show run', output: '' };
  await check('collabJoin', { sessionId: 's', operator: 'a' }, { holder: 'a' });
  await check('collabTakeConn', { sessionId: 's', operator: 'b' }, { holder: 'b', operators: ['a', 'b'] });
  // Asking about an unknown session answers `system` and also creates the session, as the list
  // that follows shows.
  await check('collabWhoHasConn', { sessionId: 'new' }, { holder: 'system' });
  await check('collabList', {}, { sessions: [{ sessionId: 's' }, { sessionId: 'new' }] });
  const incident = await check(
    'incidentOpen',
    { title: 'Down', terminals: ['t'], notes: 'n', runId: null },
    { status: 'open' },
  );
  const headline = async () => (await client.call<DashboardState>('observability:dashboardState')).headline;
  assert.equal(await headline(), '1 warning · Down');
  await check('incidentClose', incident, { status: 'closed', notes: 'n' });
  assert.match(await headline(), /^All clear/);
  await check('jumpPathDefine', { name: 'p', hops: [{ host: 'h' }] }, { name: 'p' });
  await check('jumpPathBreakGlass', { name: 'p', ttlSeconds: 9999 }, { name: 'p' });
  await check('snapshotRemember', output, output);
  const approval = await check(
    'approvalRequest',
    { command: 'reboot' },
    { state: 'pending', twoPerson: false },
  );
  await check('approvalDecide', { ...approval, who: 'a', approve: true }, { ok: true });
  await check('approvalSweep', {}, { expired: 0 });
  await check(
    'replayRun',
    { runId: 'r', steps: [{ tool: 'x', args: [], output: 1 }] },
    { steps: [{ output: '' }] },
  );
  await check('djoinPlan', JOIN, {
    steps: ['On dc: djoin /provision /domain corp /machine vm /savefile C:\\temp\\vm.odj'],
  });
  await check(
    'netParseCdp',
    { output: CDP },
    { neighbors: [{ device: 'sw1', localIntf: 'Gi0/1,', remoteIntf: 'Gi0/2' }] },
  );
  // The two texts differ only in the line ending, which must not count as a change.
  await check('netConfigDiff', { running: 'a\r\n', startup: 'a' }, { changed: false });
  await check('netInConfigMode', { prompt: 'r1(config-if)# ' }, { inConfigMode: true });

  // SIGKILL cannot be caught, so nothing can be saved on the way out: whatever the checks below
  // find was on disk before. The second server must get the same data directory.
  await first.stop('SIGKILL');
  client = await (await startServer(t, { dataDir: first.dataDir })).connect();
  await check('incidentGet', incident, { title: 'Down', tabIds: ['t'] });
  await check('incidentList', { status: 'closed' }, { incidents: [incident] });
  await check('jumpPathList', {}, { paths: [{ hops: [{ host: 'h' }] }] });
  await check('jumpPathAllowed', { name: 'p' }, { allowed: true });
  await check('snapshotList', {}, { snapshots: [output] });
  await check('snapshotDiff', { ...output, output: ' ' }, { previous: '', changed: true });
  await check('approvalGet', approval, { state: 'approved', decidedBy: 'a' });
  await check('approvalList', {}, { approvals: [approval] });
  // `called` spans both servers, so a method added to `OPS_METHODS` fails here until it is checked
  // above.
  assert.deepEqual(called, new Set(OPS_METHODS));
});

test('lessons, goals, facts and probes outlive a kill', async (t) => {
  const model = await startScriptedModel();
  t.after(() => model.close());
  const env = { KORBACKEND_MODEL: 'm', KORBACKEND_API_KEY: model.apiKey, KORBACKEND_BASE_URL: model.baseUrl };
  const first = await startServer(t, { env });
  model
    .expect([
      { call: 'manage_goal', args: { action: 'upsert', text: 'Join', status: 'blocked', blockedBy: 'SMB' } },
      { call: 'estate_facts', args: { action: 'upsert', name: 'dc1', role: 'dc', auth: 'ntlm' } },
      { call: 'ops_experiment', args: { hypothesis: 'h', probe: 'p', tag: 'disk' } },
    ])
    .expect('Noted.');
  // The wording matters: the complaint about a duplicate tool is what the lesson
  // `agent.duplicate-tool-definitions` is expected to be drawn from after the restart.
  const task = { sessionId: 'chat', userInput: 'The provider complains of a duplicate tool' };
  await (await first.connect()).call('agent:startTask', task);
  await first.stop('SIGKILL');

  const second = await startServer(t, { dataDir: first.dataDir, env });
  const client = await second.connect();
  await client.call('settings:set', { settings: { commandPolicyMode: 'smart' } });
  // Both commands only echo the name of a dangerous one, so nothing is changed even when they run.
  // The probe tagged `disk`, recorded before the kill, lets `Format-Volume` through;
  // `Add-Computer` has no matching probe and is blocked.
  for (const command of ['echo Format-Volume', 'echo Add-Computer'])
    model.expect([{ call: 'exec_command', args: { tabIdOrName: 'local-main', command } }]);
  model.expect('Done.');
  await client.call('agent:startTask', { ...task, userInput: 'Go on' });
  const { messages } = model.mainRequests.at(-1)!.body;
  const prompt = JSON.stringify(messages.filter(({ role }) => role === 'system'));
  for (const line of [
    '- [blocked] Join (SMB)',
    '- dc1 · dc · ntlm',
    '- [agent.duplicate-tool-definitions ×1]',
  ])
    assert.ok(prompt.includes(line), line);
  // Takes the last two tool messages, since results of the first task may stand before them. They
  // follow the order in which the commands were queued.
  const [probed, unprobed] = messages.filter(({ role }) => role === 'tool').slice(-2);
  assert.match(String(probed?.content), /^Format-Volume$/m);
  assert.match(String(unprobed?.content), /^Blocked gated mutation "Add-Computer"/);
});

test('one token is one approver, by WebSocket and by REST', async (t) => {
  const { url, dataDir, connect } = await startServer(t);
  // The token is on the last line the program prints. It is created while the server runs, so the
  // server has to accept it without a restart.
  const token = (await run('createToken.ts', 'laptop', { KORBACKEND_DATA_DIR: dataDir })).split('\n').at(-1);
  const headers = { authorization: `Bearer ${token}` };
  const client = await connect(headers);
  const { id } = await client.call<{ id: string }>('ops:approvalRequest', { command: 'x', twoPerson: true });
  await client.call('ops:approvalDecide', { id, who: 'ann', approve: true });
  // The second approval claims to be `bob` but carries the same token. The refusal names `laptop`,
  // so the token's name identifies the approver, not `who`; otherwise one holder could pass as two
  // people.
  const body = JSON.stringify({ method: 'ops:approvalDecide', params: { id, who: 'bob', approve: true } });
  const response = await fetch(`${url}/api/v1/rpc`, { method: 'POST', headers, body });
  assert.match(
    ((await response.json()) as ApprovalDecision).reason ?? '',
    /^approver "laptop" already approved/,
  );
});

test('damaged databases and a blocked log folder cost their stores, not the server', async (t) => {
  const dataDir = temporaryDirectory(t);
  // Neither file is a valid SQLite database. Session logging is switched on as well, while a plain
  // file takes the place of its folder, so the logs cannot be written either.
  for (const name of ['ops', 'compounding'])
    writeFileSync(join(dataDir, `korvash-${name}.sqlite`), 'junk'.repeat(999));
  writeFileSync(join(dataDir, 'settings.json'), JSON.stringify({ sessionLogging: { enabled: true } }));
  writeFileSync(join(dataDir, 'session-logs'), '');
  const client = await (await startServer(t, { dataDir })).connect();
  // An answer with this message shows that the server started and still serves calls, with only
  // the ops store missing.
  await assert.rejects(client.call('ops:incidentList'), /ops service is not available on this runtime/);
});

test('the agent reaches every operations tool', async (t) => {
  const model = await startScriptedModel();
  t.after(() => model.close());
  const env = { KORBACKEND_MODEL: 'm', KORBACKEND_API_KEY: model.apiKey, KORBACKEND_BASE_URL: model.baseUrl };
  const dataDir = temporaryDirectory(t);
  // Three servers take turns on one data directory: this one stores the logging setting, the next
  // records a terminal session under it, and the last lets the agent read that log. Each is
  // stopped before the next one starts.
  const setup = await startServer(t, { dataDir, env });
  await (await setup.connect()).call('settings:set', { settings: { sessionLogging: { enabled: true } } });
  await setup.stop();
  const logging = await startServer(t, { dataDir, env });
  const client = await logging.connect();
  // The echoed input holds only the formula, so `42-done` can come only from the command's output.
  await client.call('terminal:write', { terminalId: 'local-main', data: 'echo $((6 * 7))-done\r' });
  await client.push((payload) => JSON.stringify(payload).includes('42-done'));
  await logging.stop();

  // The run ledger lists the very run that asks, still `running` and with the input `Tidy up`. The
  // search for `42-DONE` finds `42-done`, so it ignores case.
  const calls: [tool: string, args: Record<string, unknown>, answer: RegExp][] = [
    ['list_session_logs', {}, /^Recorded sessions \(1\):\n- .*sessionId=local-main/],
    ['read_session_log', { sessionId: 'local-main' }, /<session_log>.*42-done/s],
    [
      'search_session_logs',
      { query: '42-DONE' },
      /^Found 1 match\(es\).*\n- \[.* · local-main · .*\n {2}> .*42-done/,
    ],
    ['get_run_ledger', { action: 'list' }, /1 most recent run\(s\):\n- .* \[running\].*\n {4}input: Tidy up/],
    ['get_run_ledger', { action: 'summary', sinceDays: 0 }, /\(last 0 day\(s\)\):\n {2}runs: 0 total/],
    ['ops_experiment', { hypothesis: 'h', probe: 'p', tag: 'ad-join' }, /^Recorded experiment tag=ad-join/],
    ['manage_goal', { action: 'upsert', text: 'Join' }, /^Goal goal-\w{8} \[open\] Join$/],
    ['estate_facts', { action: 'upsert', auth: 'ntlm' }, /identity=unknown-host \(ntlm\)$/],
    [
      'manage_incident',
      { action: 'open', title: 'Down', terminals: ['t'] },
      /"Down" with 1 terminal\(s\)\.$/,
    ],
    ['manage_collab', { action: 'join' }, /^agent joined for .*; operators=agent holder=agent$/],
    [
      'manage_jump_path',
      { action: 'define', name: 'p', hops: [{ host: 'a' }, { host: 'b' }] },
      /2 hop\(s\): a -> b$/,
    ],
    ['manage_approval', { action: 'request', command: 'reboot' }, /One approver suffices\.$/],
    [
      'snapshot_output',
      { action: 'diff', connection: 'r', command: 'c', output: '' },
      /^No baseline existed/,
    ],
    ['replay_agent_run', { runId: 'r', steps: [] }, /called: \(none\)\./],
    ['plan_offline_join', JOIN, /\n3\. on member: djoin \/requestODJ \/loadfile C:\\temp\\odj\.blob/],
    ['net_device', { action: 'parseCdp', output: CDP }, /^- sw1 local=Gi0\/1, remote=Gi0\/2$/],
  ];
  // All calls go out in a single reply, so their results arrive together in the next request.
  model.expect(calls.map(([call, args]) => ({ call, args }))).expect('Done.');
  const { url } = await startServer(t, { dataDir, env });
  // `run` resolves only once the program has exited, and the answers are read after that. The port
  // is all the program is told about the server.
  await run('ask.ts', 'Tidy up', { KORBACKEND_WS_PORT: new URL(url).port });
  const answers = model.mainRequests.at(-1)!.body.messages.filter(({ role }) => role === 'tool');
  // Pairs answers with calls by position, so the tool messages must keep the order of the calls. A
  // missing answer becomes the text `undefined` and fails its pattern.
  for (const [index, [, , answer]] of calls.entries()) assert.match(String(answers[index]?.content), answer);
});
