/*
 * Drives one chat through real engines whose models follow a script, each in the markup of its own
 * chat template. For every model the test first stops a run in the middle of a command, then has a
 * second run finish, so that later engines must also read what earlier ones left in the history. A
 * marker file in the temporary directory links the shell to the test: it shows that a command has
 * started, and decides what the next one prints.
 */
import assert from 'node:assert/strict';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { AgentHost } from '@tovrel/testing/agentHost.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startModelEngine } from '@tovrel/testing/model/modelEngine.ts';
import { ASKS_FOR_MORE, type ModelScript } from '@tovrel/testing/model/scriptedWeights.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { BUILTIN_TOOL_INFO } from '../AgentHelper/catalogue/builtInToolInfo.ts';

/**
 * Three of the scripts embed this JSON as it stands; the other two spell the same two arguments in
 * their own markup.
 */
const args = '{"tabIdOrName": "Local", "command": "df -h"}';
const answer = 'The disk is fine.';

/** How the models write, by the names of their templates. */
const MODELS: Record<string, ModelScript> = {
  'Qwen-Qwen3-0.6B': {
    user: '<|im_start|>user',
    result: '<tool_response>',
    call: `<think>Hmm</think><tool_call>\n{"name": "exec_command", "arguments": ${args}}\n</tool_call>`,
    answer: `<think>Good.</think>${answer}`,
  },
  'mistralai-Ministral-3-14B-Reasoning-2512': {
    user: '[INST]',
    result: '[TOOL_RESULTS]',
    call: `[THINK]Hmm[/THINK][TOOL_CALLS]exec_command[ARGS]${args}`,
    answer: `[THINK]Good.[/THINK]${answer}`,
  },
  'openai-gpt-oss-120b': {
    user: '<|start|>user',
    result: '<|start|>functions.',
    call: `<|channel|>analysis<|message|>Hmm<|end|><|start|>assistant<|channel|>commentary to=functions.exec_command <|constrain|>json<|message|>${args}`,
    answer: `<|channel|>analysis<|message|>Good.<|end|><|start|>assistant<|channel|>final<|message|>${answer}`,
  },
  'GLM-4.7-Flash': {
    user: '<|user|>',
    result: '<|observation|>',
    call: 'Hmm</think><tool_call>exec_command<arg_key>tabIdOrName</arg_key><arg_value>Local</arg_value><arg_key>command</arg_key><arg_value>df -h</arg_value></tool_call>',
    answer: `Good.</think>${answer}`,
  },
  'google-gemma-4-31B-it': {
    user: '<|turn>user',
    result: '<|tool_response>',
    call: '<|tool_call>call:exec_command{command:<|"|>df -h<|"|>,tabIdOrName:<|"|>Local<|"|>}<tool_call|>',
    answer,
  },
};

test('a chat goes through the engines of five models, with a stop and two commands at each', {
  skip: lacks('model-engine'),
}, async (t) => {
  const directory = temporaryDirectory(t);
  const names = Object.keys(MODELS);
  const addresses = await Promise.all(names.map((name) => startModelEngine(t, name, MODELS[name])));
  // What is left after this filter is switched off in the settings, so exec_command is the
  // built-in tool that stays on.
  const others = BUILTIN_TOOL_INFO.filter(({ name }) => name !== 'exec_command');
  const host = new AgentHost({
    directory,
    baseUrl: addresses[0]!,
    apiKey: 'any',
    models: Object.fromEntries(names.map((name, index) => [name, { baseUrl: addresses[index]! }])),
    settings: {
      // These models answer no other question, and may ask again and again while the tab is busy.
      experimental: {
        taskFinishGuardEnabled: false,
        execCommandActionModelEnabled: false,
        runtimeThinkingCorrectionEnabled: false,
      },
      // The engine reads the request with all tools for half a minute.
      tools: { builtIn: Object.fromEntries(others.map(({ name }) => [name, false])) },
    },
  });
  t.after(() => host.close());
  const asked = join(directory, 'asked');
  // The first call finds no file, prints the request for more, creates the file and sleeps for a
  // second; the next call finds the file and prints 10%. One question thus takes two commands.
  const df = `if [ -e asked ]; then echo 10%; else echo ${ASKS_FOR_MORE}; touch asked; sleep 1; fi`;
  writeFileSync(join(directory, '.bashrc'), `df() { ${df}; }\n`);
  await host.openTab(directory);
  const say = async (text: string) => {
    // Without the removal, df would answer 10% at once and the run would need no second command.
    // The force option covers the first round, when there is no file yet.
    rmSync(asked, { force: true });
    await host.gateway.dispatchTask('chat', text);
    assert.deepEqual(host.eventsOf('chat', 'error'), [], text);
  };
  const results = () => host.storedMessages('chat').filter(({ type }) => type === 'tool').length;

  // The first model comes round again at the end, so it also has to read a history that the other
  // four have written to.
  for (const name of [...names, names[0]!]) {
    host.changeSettings({ models: { profiles: [{ id: 'profile', name: 'Profile', globalModelId: name }] } });
    const run = say(`Wait, ${name}`);
    // The file appears before the sleep begins, which leaves about a second to stop the run while
    // its command is still going.
    await waitFor('the command', () => existsSync(asked));
    await host.gateway.stopTask('chat', { waitForCompletion: true });
    // Awaiting the stopped run also brings out its assertion: a stop must not leave an error event
    // in the chat.
    await run;

    // Counted after the stop, so results of the stopped run do not help to reach the two that are
    // expected next.
    const before = results();
    await say(`Look, ${name}`);
    // One more where the tab is still busy with the stopped command.
    assert.ok(results() >= before + 2, name);
    // The scripts wrap reasoning around this text, as in "<think>Good.</think>"; equality shows
    // that none of it has leaked into the stored content.
    assert.equal(host.storedMessages('chat').at(-1)?.data.content, answer);
  }
});
