import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { MessageFeedback } from '@tovrel/shared/chat/messageFeedback.ts';
import { createToolContext, openBashTab, untilPrinted } from '@tovrel/testing/agentTools.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { commandPolicyOptions } from '../../../command-policy/commandPolicyOptions.ts';
import { FileCommandPolicyStore } from '../../../command-policy/FileCommandPolicyStore.ts';
import { CompoundingStore } from '../../learning/CompoundingStore.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  readCommandOutput,
  readTerminalTab,
  runCommand,
  runCommandNowait,
  writeStdin,
} from './terminalTools.ts';

const matchIdIn = (text: string) => /history_command_match_id=([\w-]+)/.exec(text)?.[1] ?? '';

test('a waited command answers its output and its real exit code, and leaves nothing behind', async (t) => {
  const { terminalService } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const command = 'printf "Connection timed out\\nUSER_SKIPPED_WAIT\\n"; (exit 255)';
  const answer = await runCommand({ tabIdOrName: 'Local', command }, context);

  assert.match(answer, /^The command has finished executing\./);
  assert.match(
    answer,
    /<terminal_content>\nConnection timed out\nUSER_SKIPPED_WAIT\n<\/terminal_content>\n\[Exit code: 255\]$/,
  );
  const [started, finished] = records.events;
  assert.deepEqual([started.type, finished.type], ['command_started', 'command_finished']);
  assert.equal(finished.type === 'command_finished' && finished.exitCode, 255);
  assert.deepEqual([records.registered, records.notices], [[], []]);
});

test('a command that the user stops waiting for is announced once when it ends', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  // The second click of the approval comes first, under the same id.
  const feedback: MessageFeedback[] = [{ decision: 'allow' }, { type: 'SKIP_WAIT' }];
  const { context, records } = createToolContext(terminalService, {
    waitForFeedback: async () => feedback.shift() ?? null,
  });
  const command = 'echo asking; read line; (exit 4)';
  const answer = await runCommand({ tabIdOrName: tab.id, command }, context);
  assert.match(answer, /^The command has been switched to asynchronous mode by user choice\./);
  assert.equal(records.registered.length, 1);
  assert.equal(records.notices.length, 0);

  await untilPrinted(terminalService, tab.id, 'asking\r\n');
  terminalService.write(tab.id, 'go\r');
  await records.until(({ notices }) => notices.length > 0);
  assert.equal(records.completed[0].exitCode, 4);
  assert.match(
    records.notices[0].content,
    /^AGENT_NOTIFICATION:\n\{\n {2}"notification_type": "exec_command_nowait_completed"/,
  );
  await runCommand({ tabIdOrName: tab.id, command: 'true' }, context);
  assert.equal(records.notices.length, 1);
});

test('a background command keeps its tab busy, shows its output and announces its end', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  context.background.registerBackgroundExecCommand = () => {
    throw new Error('The registry is gone.');
  };
  t.mock.method(console, 'warn', () => {});
  const started = await runCommandNowait({ tabIdOrName: 'Local', command: 'echo ready; read line' }, context);
  const id = matchIdIn(started);
  assert.match(started, /^Command started in background\./);

  const busy = await runCommand({ tabIdOrName: 'Local', command: 'ls' }, context);
  assert.match(busy, /^Error: There is a running exec_command in the terminal tab: "echo ready; read line"/);
  assert.equal(matchIdIn(busy), id);
  // The chat view has the reason, and no screen that would look like the command's output.
  const refused = records.events.at(-1)!;
  const reason = refused.type === 'command_finished' && refused.outputDelta;
  assert.equal(reason, busy.slice('Error: '.length, busy.indexOf('\n\n')));

  // What is typed while the shell still takes the command does not reach the command as a line.
  await untilPrinted(terminalService, tab.id, 'ready\r\n');
  terminalService.write(tab.id, 'done\r');
  await records.until(({ notices }) => notices.length > 0);
  const page = await readCommandOutput({ tabIdOrName: 'Local', history_command_match_id: id }, context);
  assert.match(page, /\nStatus: finished\n<terminal_content>\n00001\| ready\n/);
  const unknown = await readCommandOutput({ tabIdOrName: 'Local', history_command_match_id: 'x' }, context);
  assert.match(
    unknown,
    new RegExp(`not found in terminal "Local".\\n- id: ${id}, status: finished, command: echo`),
  );
});

test('nothing is typed into a program that asks for no command', {
  skip: lacks('vi') || lacks('less'),
}, async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const file = join(directory, 'app.conf');
  writeFileSync(file, 'port 80\n');
  await runCommand({ tabIdOrName: 'Local', command: 'true' }, context);
  const type = async (keys: string, shown: string) => {
    terminalService.write(tab.id, keys);
    await untilPrinted(terminalService, tab.id, shown);
  };
  for (const [line, program, shown, keys, end] of [
    ['vi app.conf', '"vi"', 'port 80', 'o# ', '\x1b:wq\r'],
    ['printf "Remove 3 volumes? [y/N] "; read answer', 'a program', 'volumes? [y/N] ', '', '\r'],
    ['less app.conf', '"less"', '(END)', '', 'q'],
  ] as const) {
    await type(`${line}\r`, shown);
    terminalService.write(tab.id, keys);
    for (const run of [runCommand, runCommandNowait]) {
      const answer = await run({ tabIdOrName: 'Local', command: 'yes' }, context);
      assert.ok(answer.startsWith(`Error: The terminal tab runs ${program}, which`), answer);
      assert.match(answer, /write_stdin.*or use another tab\.\n[\s\S]*<terminal_content>/);
      assert.ok(answer.includes(shown) && !answer.includes(line), answer);
    }
    terminalService.write(tab.id, end);
    assert.match(await runCommand({ tabIdOrName: 'Local', command: 'echo "<$answer>"' }, context), /\n<>\n/);
  }
  assert.equal(readFileSync(file, 'utf8'), 'port 80\n# \n');
  assert.deepEqual(records.notices, []);
});

test('what the terminal has kept of a long output is not called all of it', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const answersOf = async (command: string) => {
    const finished = await runCommand({ tabIdOrName: 'Local', command }, context);
    const id = matchIdIn(finished);
    return [
      finished,
      await readCommandOutput({ tabIdOrName: 'Local', history_command_match_id: id }, context),
    ];
  };
  const hasLostLines = /first lines may be missing[^\n]*\n<terminal_content>\n00001\| \d{4,}\n/;
  for (const answer of await answersOf('seq 20000')) assert.match(answer, hasLostLines);
  for (const answer of await answersOf('seq 300'))
    assert.match(answer, /(:|finished)\n<terminal_content>\n00001\| 1\n/);

  const command = 'seq 100000; read line';
  const id = matchIdIn(await runCommandNowait({ tabIdOrName: 'Local', command }, context));
  await untilPrinted(terminalService, tab.id, '\n100000\r\n');
  const page = { tabIdOrName: 'Local', history_command_match_id: id, offset: 0, limit: 9 };
  assert.match(await readCommandOutput(page, context), /first lines may be missing/);
});

test('a tab with a long scrollback does not fill the window of a model', async (t) => {
  const { terminalService } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  await runCommand({ tabIdOrName: 'Local', command: 'seq -f %070.0f 2000' }, context);
  const screen = await readTerminalTab({ tabIdOrName: 'Local', lines: 9999 }, context);
  assert.match(screen, /\[truncated \d+ chars\][\s\S]*0{66}2000\n/);
  assert.ok(screen.length < 34_000, String(screen.length));
});

test('a stopped run leaves its command running and hears no more of it', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const run = new AbortController();
  const { context, records } = createToolContext(terminalService, { signal: run.signal });
  const answer = runCommand({ tabIdOrName: 'Local', command: 'echo asking; read line' }, context);
  await untilPrinted(terminalService, tab.id, 'asking\r\n');
  run.abort();
  assert.match(await answer, /Command aborted by user\.[\s\S]*the command goes on in the tab\.\]$/);
  const finished = records.events.at(-1)!;
  assert.equal(finished.type === 'command_finished' && finished.unseen, 'went-on');
  assert.ok(terminalService.getActiveTaskId(tab.id));
  await assert.rejects(runCommand({ tabIdOrName: 'Local', command: 'ls' }, context), {
    message: 'AbortError',
  });

  terminalService.write(tab.id, 'go\r');
  await runCommand({ tabIdOrName: 'Local', command: 'true' }, createToolContext(terminalService).context);
  assert.deepEqual([records.registered, records.notices], [[], []]);
});

test('the chat learns how a command has ended for which nobody waited any more', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const endOf = async (question: string, end: () => void) => {
    const { context, records } = createToolContext(terminalService);
    const command = `echo ${question}; read line; (exit 3)`;
    await runCommandNowait({ tabIdOrName: 'Local', command }, context);
    await untilPrinted(terminalService, tab.id, `${question}\r\n`);
    end();
    await records.until(({ events }) => events.length === 2);
    const finished = records.events[1]!;
    assert.ok(finished.type === 'command_finished' && finished.commandId === context.messageId);
    return finished;
  };
  const ended = await endOf('more', () => terminalService.write(tab.id, 'go\r'));
  assert.deepEqual([ended.exitCode, 'unseen' in ended], [3, false]);
  const closed = await endOf('again', () => terminalService.kill(tab.id));
  assert.equal(closed.unseen, 'session-ended');
});

test('an exit code that a shell within the shell keeps to itself is neither a success nor a failure', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  terminalService.write(tab.id, 'sh\r');
  await untilPrinted(terminalService, tab.id, 'sh\r\n');
  const answer = await runCommand({ tabIdOrName: 'Local', command: 'echo fine' }, context);
  assert.match(answer, /\nfine\n<\/terminal_content>\n\[Exit code not seen: /);
  const finished = records.events.at(-1)!;
  assert.equal(finished.type === 'command_finished' && finished.unseen, 'unreported');
});

test('a tab that dies ends the wait at once and says so', async (t) => {
  const { terminalService } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const answer = await runCommand({ tabIdOrName: 'Local', command: 'echo last words; kill -9 $$' }, context);
  assert.match(answer, /^The session of the terminal tab "Local" ended while the command was running/);
  assert.match(answer, /last words/);
  assert.deepEqual([records.registered, records.notices], [[], []]);
  const [, finished] = records.events;
  assert.equal(finished.type === 'command_finished' && finished.exitCode, 137);
});

test('a tab that the user closes under a command is named as the reason', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const answer = runCommand({ tabIdOrName: 'Local', command: 'echo ready; read line' }, context);
  await untilPrinted(terminalService, tab.id, 'ready\r\n');
  terminalService.kill(tab.id);
  assert.match(await answer, /^The terminal tab "Local" was closed before the command had ended/);
});

test('keys reach the program in the tab: a password prompt and an interrupt', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const command = 'read -s -p "Password: " word; echo; echo "read $word" | rev; cat';
  await runCommandNowait({ tabIdOrName: 'Local', command }, context);
  await untilPrinted(terminalService, tab.id, '\rPassword: ');
  const answered = await writeStdin({ tabIdOrName: 'Local', sequence: ['hunter2', 'CR'] }, context);
  assert.match(
    answered,
    /^Sent sequence: hunter2, CR\. .*\n<terminal_content>[\s\S]*Password: \n2retnuh daer/,
  );

  await writeStdin({ tabIdOrName: 'Local', sequence: ['ETX'] }, context);
  await records.until(({ completed }) => completed.length > 0);
  assert.equal(records.completed[0].exitCode, 130);
  const read = (lines: number) => readTerminalTab({ tabIdOrName: 'Local', lines }, context);
  assert.match(await read(0), /^Terminal: Local \(id=[\s\S]*<terminal_content>\n\(No output available\.\)\n/);
  // The lowest line of the screen is still blank.
  assert.match(await read(1), /2retnuh daer/);
});

test('a line end in a typed text is the Enter key', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const command = 'stty raw; echo ready; od -An -c -N2; stty sane';
  await runCommandNowait({ tabIdOrName: 'Local', command }, context);
  await untilPrinted(terminalService, tab.id, 'ready\n');
  assert.match(await writeStdin({ tabIdOrName: 'Local', sequence: ['x\n'] }, context), / x +\\r/);
});

test('keys that a tab has taken before a stop are shown', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const stop = new AbortController();
  const { context, records } = createToolContext(terminalService, { signal: stop.signal });
  const typed = writeStdin({ tabIdOrName: 'Local', sequence: ['echo', ' never', 'CR'] }, context);
  const stopped = assert.rejects(typed, { message: 'AbortError' });
  await untilPrinted(terminalService, tab.id, 'echo');
  stop.abort();
  await stopped;
  assert.match(JSON.stringify(records.events), /"output":"Sent \d of 3 before the agent was stopped\."/);
});

test('what a gate refuses is shown as a failed command and never typed', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const compoundingStore = new CompoundingStore({ filePath: ':memory:' });
  t.after(() => compoundingStore.close());
  const judged: string[] = [];
  const { context, records } = createToolContext(terminalService, {
    compoundingStore,
    commandPolicyService: {
      evaluate: async (command) => {
        judged.push(command);
        return command.includes('reboot') ? 'deny' : 'ask';
      },
      requestApproval: async () => false,
    },
  });
  const on = { tabIdOrName: 'Local' };
  const screen = terminalService.getRecentOutput(tab.id);
  assert.match(
    await runCommand({ ...on, command: 'Format-Volume -DriveLetter E' }, context),
    /^Blocked gated mutation "Format-Volume" until ops_experiment runs with tag="disk"/,
  );
  assert.equal(await runCommandNowait({ ...on, command: 'date' }, context), 'User rejected command: date');
  assert.equal(
    await writeStdin({ ...on, sequence: ['reboot', 'CR'] }, context),
    'Command blocked by policy: reboot[Enter]',
  );
  assert.deepEqual(judged, ['date', 'reboot']);
  assert.deepEqual(
    records.events.map((event) => [event.type, 'exitCode' in event && event.exitCode]),
    [
      ['command_started', false],
      ['command_finished', -1],
      ['command_started', false],
      ['command_finished', -1],
      ['tool_call', false],
    ],
  );
  assert.deepEqual(
    [terminalService.getCommandTasks(tab.id), terminalService.getRecentOutput(tab.id)],
    [[], screen],
  );
});

test('a command for a Windows tab is judged as one', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  t.mock.method(terminalService, 'getRemoteOs', () => 'windows');
  const policy = new FileCommandPolicyStore(commandPolicyOptions('headless', directory));
  await policy.addRule('denylist', 'Remove-Item *');
  const { context } = createToolContext(terminalService, {
    commandPolicyService: { evaluate: policy.evaluate.bind(policy), requestApproval: async () => false },
  });
  const answer = await runCommand({ tabIdOrName: 'Local', command: 'dir | % { remove-item $_ }' }, context);
  assert.equal(answer, 'Command blocked by policy: remove-item $_');
});

test('a refusal names only what the rules refuse, and not the command around it', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const policy = new FileCommandPolicyStore(commandPolicyOptions('headless', directory));
  await policy.addRule('allowlist', 'logger *');
  const { context } = createToolContext(terminalService, {
    commandPolicyMode: 'safe',
    commandPolicyService: { evaluate: policy.evaluate.bind(policy), requestApproval: async () => false },
  });
  const answer = await runCommand({ tabIdOrName: 'Local', command: 'logger "$(reboot)"' }, context);
  assert.equal(answer, 'Command blocked by policy: reboot');
});

test('what is allowed for a tab that was closed meanwhile counts neither as begun nor as sent', async (t) => {
  const inTab = { tabIdOrName: 'Local' };
  const cases: ((context: ToolExecutionContext) => Promise<string>)[] = [
    (context) => runCommand({ ...inTab, command: 'true' }, context),
    (context) => runCommandNowait({ ...inTab, command: 'true' }, context),
    (context) => writeStdin({ ...inTab, sequence: ['y'] }, context),
  ];
  for (const act of cases) {
    const { terminalService, tab } = await openBashTab(t);
    const { context } = createToolContext(terminalService, {
      commandPolicyService: {
        evaluate: async () => 'ask',
        async requestApproval() {
          terminalService.kill(tab.id);
          return true;
        },
      },
    });
    assert.match(await act(context), /^(?:Error: )?Terminal .*not found/i);
  }
});
