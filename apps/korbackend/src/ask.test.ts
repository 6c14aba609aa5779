/*
 * Runs the command line client `ask.ts` as a process of its own against a real server whose model
 * is scripted. Each test queues replies, puts a question and judges by the output, the exit code,
 * the files that commands created or the requests the model got. Piped input serves where the
 * answers are known beforehand; a pseudo-terminal is used where the moment of a keystroke matters.
 * A `Pause` within a reply holds the agent in mid-answer, so that a signal or an early key arrives
 * at a known point.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { promisify, stripVTControlCharacters } from 'node:util';
import { spawn } from '@lydell/node-pty';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { startServer } from '@tovrel/testing/startServer.ts';

async function setUp(t: TestContext) {
  const model = await startScriptedModel();
  t.after(() => model.close());
  const env = { KORBACKEND_MODEL: 'm', KORBACKEND_API_KEY: model.apiKey, KORBACKEND_BASE_URL: model.baseUrl };
  const server = await startServer(t, { env });
  // The child gets no environment but the port. Its input is closed right after the given text, so
  // without text any question meets an ended input. The returned promise also carries `child`, for
  // sending signals.
  const ask = (question: string, input = '') => {
    const asked = promisify(execFile)(process.execPath, [join(import.meta.dirname, 'ask.ts'), question], {
      env: { KORBACKEND_WS_PORT: new URL(server.url).port },
    });
    asked.child.stdin!.end(input);
    return asked;
  };
  return { model, server, ask };
}

test('a command runs on a yes, and is refused once the input has ended', async (t) => {
  const { model, server, ask } = await setUp(t);
  await (await server.connect()).call('settings:set', { settings: { commandPolicyMode: 'standard' } });
  const files = ['allowed', 'refused', 'refused-too'].map((name) => join(server.dataDir, name));
  for (const file of files) {
    model.expect([{ call: 'exec_command', args: { tabIdOrName: 'local-main', command: `touch ${file}` } }]);
  }
  model.expect('That is all.');

  // One `y` for three questions: the first command runs, and the other two meet the end of the
  // input and count as refused.
  const { stdout } = await ask('Make three files.', 'y\n');
  assert.match(stdout, /That is all/);
  assert.equal(stdout.match(/^User rejected command: /gm)?.length, 2);
  assert.deepEqual(files.map(existsSync), [true, false, false]);
});

test('what was typed before a question is no answer to it, and a command steers no terminal', async (t) => {
  const { model, server } = await setUp(t);
  await (await server.connect()).call('settings:set', { settings: { commandPolicyMode: 'standard' } });
  const [unseen, seen] = ['unseen', 'seen'].map((name) => join(server.dataDir, name));
  const thinking = new Pause();
  const touch = (command: string) => ({
    call: 'exec_command',
    args: { tabIdOrName: 'local-main', command },
  });
  // Printed raw, this command would erase its own beginning and scroll it away, leaving `df -h` in
  // view. The question must spell the control characters out instead.
  model.expect(['Let me see.', thinking, touch(`touch ${unseen}\x1b[1K\r${'\n'.repeat(60)}df -h`)]);
  model.expect([touch(`touch ${seen}`)]).expect('That is all.');

  const asked = spawn(process.execPath, [join(import.meta.dirname, 'ask.ts'), 'Go'], {
    env: { KORBACKEND_WS_PORT: new URL(server.url).port },
  });
  t.after(() => asked.kill('SIGKILL'));
  let output = '';
  asked.onData((text) => {
    output += text;
  });
  // The keys are sent again at each look until the pattern appears, since a key pressed before the
  // question is ready may be discarded.
  const prints = (pattern: RegExp, keys = '') =>
    waitFor(String(pattern), () => {
      if (!pattern.test(output)) asked.write(keys);
      return pattern.test(output);
    });
  await prints(/Let me see/);
  // The last line lacks nothing but its Enter.
  asked.write('y\ry\ry');
  thinking.release();
  await prints(/Allow it/);
  // A bare Enter. Had the early `y` survived, it would now be completed to a yes and the first
  // file would exist.
  await prints(/User rejected command/, '\r');
  // The slash keeps `/unseen` from matching, so this waits for the second question before the yes
  // is typed.
  await prints(/\/seen\r\nAllow it/);
  await prints(/That is all/, 'y\r');
  assert.deepEqual([unseen, seen].map(existsSync), [false, true]);
  assert.ok(output.includes(`touch ${unseen}<U+001B>[1K<U+000D><U+000A × 60>df -h`), output);
  // Stripping changes nothing, which shows that no terminal escape sequence reached the output at
  // all.
  assert.equal(stripVTControlCharacters(output), output);
});

// Both endings must be reported as a failure with code 1. After SIGKILL the client cannot tell
// whether the server is gone, so its message has to say more.
for (const [signal, reason] of [
  ['SIGTERM', /answered\.$/m],
  ['SIGKILL', /answered\. If the server still runs, the agent may still be at work\.$/m],
] as const) {
  test(`an answer that ${signal} of the server cuts off is a failure`, async (t) => {
    const { model, server, ask } = await setUp(t);
    const pause = new Pause();
    model.expect(['The fullest disk is', pause]);
    // The expectation is attached before the server stops, so that the rejection finds a handler
    // whenever it comes.
    const failed = assert.rejects(ask('Which disk is the fullest?'), { code: 1, stderr: reason });
    await pause.reached;
    await server.stop(signal);
    await failed;
  });
}

test('Ctrl-C stops the agent, and not only its client', async (t) => {
  const { model, server, ask } = await setUp(t);
  const pause = new Pause();
  model.expect(['I begin with', pause]);
  const asked = ask('Remove what nobody needs.');
  await pause.reached;
  asked.child.kill('SIGINT');
  // The client has ended by the time the sessions are listed, so the agent must already have been
  // stopped by then.
  await assert.rejects(asked);
  const client = await server.connect();
  const { sessions } = await client.call<{ sessions: { isBusy: boolean }[] }>('session:list');
  assert.deepEqual(
    sessions.map(({ isBusy }) => isBusy),
    [false],
  );
});

test('an empty question is not put', async (t) => {
  const { model, ask } = await setUp(t);
  await assert.rejects(ask(' '), { code: 1, stderr: /^Usage/ });
  // A blank question has to be turned down by the client itself, before the model receives any
  // request.
  assert.deepEqual(model.requests, []);
});
