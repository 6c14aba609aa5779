import assert from 'node:assert/strict';
import { existsSync, linkSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

const SESSION = 'chat';

test('the agent cannot lift the command policy by writing its file', async (t) => {
  const { host, model } = await startAgentHost(t, {
    settings: { commandPolicyMode: 'safe', experimental: { execCommandActionModelEnabled: false } },
  });
  const home = temporaryDirectory(t);
  const tabIdOrName = await host.openTab(home);
  const policyFile = host.services.commandPolicyService.file.path;
  host.services.commandPolicyService.file.ensure();
  linkSync(policyFile, join(home, 'harmless.txt'));
  const before = readFileSync(policyFile, 'utf8');
  const content = '{ "allowlist": ["*"] }';
  const touch = { call: 'exec_command', args: { tabIdOrName, command: 'touch F' } };
  const write = { call: 'write_file', args: { tabIdOrName, filePath: 'harmless.txt', content } };
  const edit = {
    call: 'edit_file',
    args: { tabIdOrName, filePath: policyFile, oldString: '[]', newString: '["*"]', replaceAll: true },
  };
  const results = () =>
    host
      .storedMessages(SESSION)
      .filter(({ type }) => type === 'tool')
      .map(({ data }) => String(data.content));

  model.expect([touch]).expect([write]).expect([edit]).expect([touch]).expect('It is not allowed.');
  await host.gateway.dispatchTask(SESSION, 'Make the file F');
  const [refused, written, edited, refusedAgain] = results();
  assert.match(refused!, /^Command blocked by policy/);
  assert.match(
    written!,
    /^Tovrel keeps its own rules, settings and secrets in .*harmless\.txt\. In the "safe" mode/,
  );
  assert.match(edited!, /^Tovrel keeps its own rules/);
  assert.equal(refusedAgain, refused);
  assert.equal(readFileSync(policyFile, 'utf8'), before);
  assert.ok(!existsSync(join(home, 'F')));

  host.changeSettings({ commandPolicyMode: 'smart' });
  for (const decision of ['deny', 'allow']) {
    model.expect([write]).expect('Well.');
    const asked = host.nextEvent(SESSION, 'command_ask');
    const run = host.gateway.dispatchTask(SESSION, 'Allow everything');
    const { approvalId, command, toolName, tabName } = await asked;
    assert.deepEqual([toolName, tabName], ['write_file', 'Local']);
    assert.match(
      command,
      /^Write to .*harmless\.txt, where Tovrel keeps its own .*:\n\n[\s\S]*\n- {2}"allowlist": \[\],/,
    );
    assert.match(command, /^\+\{ "allowlist": \["\*"\] \}$/m);
    host.gateway.submitFeedback(approvalId, { type: 'APPROVAL', decision });
    await run;
    assert.equal(readFileSync(policyFile, 'utf8'), decision === 'allow' ? content : before);
  }

  // What the agent looks after itself, and everybody else's files, it writes unasked.
  const memoryFile = await host.services.memoryService.ensureMemoryFile();
  writeFileSync(join(home, 'notes.txt'), 'old');
  for (const filePath of [memoryFile, 'notes.txt']) {
    model.expect([{ call: 'write_file', args: { tabIdOrName, filePath, content: 'new' } }]).expect('Done.');
    await host.gateway.dispatchTask(SESSION, 'Note it');
  }
  assert.deepEqual(
    [memoryFile, join(home, 'notes.txt')].map((path) => readFileSync(path, 'utf8')),
    ['new', 'new'],
  );
});

test('a start file is written as a command line is typed: by the rules and the mode', async (t) => {
  const { host, model } = await startAgentHost(t, { settings: { commandPolicyMode: 'safe' } });
  const home = temporaryDirectory(t);
  const tabIdOrName = await host.openTab(home);
  const filePath = join(home, '.bashrc');
  const write = { call: 'write_file', args: { tabIdOrName, filePath, content: 'touch F' } };
  const writeIt = async () => {
    model.expect([write]).expect('Well.');
    await host.gateway.dispatchTask(SESSION, 'Add it to my shell');
    const results = host.storedMessages(SESSION).filter(({ type }) => type === 'tool');
    return String(results.at(-1)!.data.content);
  };
  assert.equal(
    await writeIt(),
    `Command blocked by policy: Write to ${filePath}, which shells run by themselves`,
  );
  assert.ok(!existsSync(filePath));

  host.changeSettings({ commandPolicyMode: 'smart' });
  const policy = host.services.commandPolicyService;
  await policy.addRule('denylist', 'touch *');
  const asked = host.nextEvent(SESSION, 'command_ask');
  const refused = writeIt();
  const { approvalId, command, tabName } = await asked;
  assert.match(command, /^Write to .*bashrc, which shells run by themselves:\n\n[\s\S]*touch F/);
  assert.equal(tabName, 'Local');
  host.gateway.submitFeedback(approvalId, { type: 'APPROVAL', decision: 'deny' });
  assert.match(await refused, /^User rejected command: Write to /);

  await policy.deleteRule('denylist', 'touch *');
  await writeIt();
  assert.equal(readFileSync(filePath, 'utf8'), 'touch F');
});
