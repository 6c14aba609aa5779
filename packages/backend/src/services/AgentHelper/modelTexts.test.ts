/*
 * Pins the wording and layout of the texts that reach the model: system prompt, workspace
 * description, system message placement, background notices and the key sequence prompt. Most
 * checks match fragments, so the rest of a text may change freely, while the workspace list is
 * compared whole. The tests share no changing state; the one about repeated workspace texts feeds
 * its own earlier results back in as what was already told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { SavedSshConnection, SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import * as tags from './messageTags.ts';
import {
  buildExecCommandNowaitCompletedInsertion,
  buildFileTransferFinishedInsertion,
  buildUnfinishedExecCommandContinueInstruction,
} from './prompts/backgroundWorkNotices.ts';
import {
  createBaseSystemPromptText,
  formatTodayLocalDate,
  upsertSingleSystemMessageByText,
} from './prompts/baseSystemPrompt.ts';
import { createWriteStdinPolicyUserPrompt } from './prompts/decisionPrompts.ts';
import { createSystemInfoPromptText, prependSystemInfoToUserInput } from './prompts/systemInfoPrompt.ts';

test('the system prompt explains every tag that a message can begin with', () => {
  const prompt = createBaseSystemPromptText();
  assert.ok(prompt.startsWith(`Today is ${formatTodayLocalDate()}.\n# Role: Korvash Assistant\n`));
  // The comparison below works both ways: a tag in this list must not be explained, so explaining
  // one means removing it here.
  const unexplained = [tags.WHAT_HAVE_DONE_IN_THE_PAST_TAG, tags.GLOBAL_MEMORY_TAG];
  for (const tag of Object.values(tags)) {
    // The module also exports lists, functions and strings that are no tags, such as the role
    // heading. The ending of colon and line feed sorts the tags out, so a new tag with that ending
    // is checked without a change here.
    if (typeof tag !== 'string' || !tag.endsWith(':\n')) continue;
    assert.equal(prompt.includes(`\n- **\`${tag.trimEnd()}\`**: `), !unexplained.includes(tag), tag);
  }
  // Three parts mean that the sentence occurs exactly twice.
  assert.equal(prompt.split(tags.PASS_CHAT_LOCAL_PATH_SCOPE).length, 3);
  // Month 2 is March, as months count from 0. At 23:59 local time the UTC date is already the next
  // day in zones behind UTC, so formatting by way of UTC would fail there.
  assert.equal(formatTodayLocalDate(new Date(2026, 2, 5, 23, 59)), '2026-03-05');
});

test('memory is shown whole, or shortened to what the request needs', () => {
  const memoryPrompt = { memoryFilePath: '/data/memory.md', userInput: 'restart nginx' };
  const whole = createBaseSystemPromptText({ ...memoryPrompt, memoryContent: '## Hosts\r\n- web1\r\n' });
  assert.match(whole, /\n\nGLOBAL_MEMORY_MD:\nMemory file absolute path: \/data\/memory\.md\n/);
  // The input had CRLF line ends; the prompt must hold plain line feeds.
  assert.ok(whole.endsWith('\n\n\n# Full MEMORY.md Content\n## Hosts\n- web1\n'));

  // 400 lines of roughly 70 characters make about 27,900, enough to count as a large file.
  const notes = Array.from({ length: 400 }, (_, index) => `- ${index} ${'filler '.repeat(9)}`).join('\n');
  const long = `## Hosts\n- nginx runs on web1\n${notes}`;
  // The user input "restart nginx" shares a word with one entry, and that entry must survive the
  // shortening.
  const shortened = createBaseSystemPromptText({ ...memoryPrompt, memoryContent: long });
  assert.match(
    shortened,
    /\n\(Memory file is large — .*\)\n\n# Relevant MEMORY\.md entries\n.*nginx runs on web1/s,
  );
});

test('the workspace lists tabs and what can be opened, and no credential', () => {
  // The empty name makes the list fall back to the id, hence "Name: s1, ID: s1" below.
  const ssh = {
    id: 's1',
    name: '',
    host: 'h',
    port: 22,
    username: 'u',
    password: 'secret',
    algorithmsPreset: 'cisco',
  };
  const winrm = {
    id: 'w1',
    name: 'Win',
    host: 'w',
    port: 5985,
    username: 'a',
    password: 'secret',
    transport: 'psrp',
  };
  const machine = {
    os: 'Linux',
    platform: 'linux',
    release: '6.1',
    arch: 'x64',
    hostname: 'web',
    isRemote: true,
  };
  // The second tab's exit code of 0 must be shown although it is falsy. The third has no
  // runtimeState and takes its state from isInitializing.
  const text = createSystemInfoPromptText(
    [
      { id: 't1', title: 'Local', type: 'local', runtimeState: 'ready' },
      { id: 't2', title: 'web', type: 'ssh', runtimeState: 'exited', lastExitCode: 0, systemInfo: machine },
      { id: 't3', title: 'new', type: 'ssh', isInitializing: true },
    ],
    'chat-1',
    {
      // A tab that cannot be reconnected gets no "Reconnectable" entry at all, not one that says
      // false.
      isTerminalReconnectable: (id) => id === 't2',
      savedSshConnections: [ssh as SavedSshConnection],
      savedWinrmConnections: [winrm as SavedWinrmConnection],
    },
  );
  // Whole equality is what proves that neither password appears anywhere.
  assert.equal(
    text,
    `CURRENT_SYSTEM_INFO_MSG:

Your sessionId for this conversation is chat-1
Available Terminal Tabs:
- ID: t1, Name: Local, Type: local, State: ready
- ID: t2, Name: web, Type: ssh, State: exited, LastExitCode: 0, Reconnectable: true (OS: Linux, Release: 6.1, Arch: x64, Hostname: web, Remote)
- ID: t3, Name: new, Type: ssh, State: initializing
Saved SSH Connections (open with the open_terminal_tab tool by Name or ID):
- Name: s1, ID: s1, Host: h:22, User: u, Algorithms: cisco
Saved WinRM Connections (open with the open_terminal_tab tool by Name or ID; command/response mode):
- Name: Win, ID: w1, Host: w:5985, User: a, psrp`,
  );
  // With no tabs the heading stays, and the user's input still follows after a gap.
  assert.match(prependSystemInfoToUserInput('input', [], 'x'), /\nAvailable Terminal Tabs:\n\n\ninput$/);
});

test('the workspace is told again only where it has changed', () => {
  const hosts = ['a', 'b'].map((id) => ({ id, name: id, host: 'h', port: 22, username: 'u' }));
  const tab = { id: 't1', title: 'Local', type: 'local' as const };
  const tell = (told: string[], saved: object[], tabs = [tab], maxListChars?: number) =>
    createSystemInfoPromptText(tabs, 'chat-1', {
      savedSshConnections: saved as SavedSshConnection[],
      told,
      ...(maxListChars && { maxListChars }),
    });
  const first = tell([], hosts);
  // The earlier text is found even though a user request follows it in the same message. Nothing
  // has changed, so neither list is repeated.
  const second = tell([`${first}\n\nUSER_REQUEST_IS:\nhello`], hosts);
  assert.doesNotMatch(second, /Saved|Tabs/);
  assert.match(second, /as it was last told/);
  // One tab and one host have gone since the last telling, so both lists are given again in full,
  // without the missing entries.
  const shorter = tell([tell([], hosts, [tab, { ...tab, id: 't2' }])], hosts.slice(0, 1));
  assert.match(
    shorter,
    /Available Terminal Tabs:\n- ID: t1.*\nSaved SSH Connections \(open.*\n- Name: a.*\nAll else/,
  );
  const third = tell([first, second], hosts.slice(1), [{ ...tab, title: 'Other' }]);
  assert.match(third, /Name: Other[\s\S]*Saved SSH Connections \(open[\s\S]*- Name: b/);
  assert.doesNotMatch(third, /Name: a/);
  // An emptied list must be named as none, because leaving it out would mean that it is unchanged.
  assert.match(tell([first, second, third], []), /\nSaved SSH Connections: none\n/);
  // These hosts equal those in the first text, but the third no longer had host a. The comparison
  // must therefore be with the latest telling and not with any earlier one.
  assert.match(tell([first, second, third], hosts), /Name: a/);
  // With room for just 50 characters the list gives way to its count and the name of a tool.
  assert.match(tell([], hosts, [tab], 50), /Saved SSH Connections: 2, .*manage_ssh_connection/);
});

test('only the user’s own request makes a round', () => {
  const { USER_INPUT_TAG, USER_INSERTED_INPUT_TAG, hasAnyNormalUserInputTag } = tags;
  const image = { type: 'image_url', image_url: { url: 'data:' } };
  // The tag counts anywhere in the text, also in a text part behind an image. The quoted case
  // fails because a space stands where the tag has its line feed.
  const cases: [content: unknown, isRound: boolean][] = [
    [`context\n${USER_INPUT_TAG}do it`, true],
    [[image, { type: 'text', text: `${USER_INPUT_TAG}do it` }], true],
    [`${USER_INSERTED_INPUT_TAG}stop`, false],
    ['USER_REQUEST_IS: quoted', false],
    [undefined, false],
  ];
  for (const [content, isRound] of cases) assert.equal(hasAnyNormalUserInputTag(content), isRound);
});

test('a history has one system message, in the first one’s place', () => {
  const message = (type: string, content: string): ChatMessage => ({ type, data: { content } });
  const contents = (messages: ChatMessage[]) => messages.map(({ data }) => data.content);
  const history = [
    message('human', 'a'),
    message('system', 'old'),
    message('ai', 'b'),
    message('system', 'older'),
  ];
  // The new message takes index 1, where "old" stood, and the later "older" disappears.
  assert.deepEqual(contents(upsertSingleSystemMessageByText(history, 'new')), ['a', 'new', 'b']);
  // Without a system message the new one goes to the front.
  assert.deepEqual(contents(upsertSingleSystemMessageByText([history[0]], 'new')), ['new', 'a']);
  // The caller's history must be left as it was.
  assert.equal(history[1].data.content, 'old');
});

test('notices carry their payload as JSON without empty keys', () => {
  // Cuts off the tag and parses the rest, so a notice that is not valid JSON fails here.
  const payload = (content: string) => JSON.parse(content.slice(tags.AGENT_NOTIFICATION_TAG.length));
  // The quotation mark in the id puts the escaping to the test.
  const command = { terminalId: 't"1', terminalName: 'Local', historyCommandMatchId: 'c1', command: 'make' };
  const notice = buildExecCommandNowaitCompletedInsertion(command);
  assert.equal(notice.dedupeKey, 'exec_command_nowait_completed:t"1:c1');
  assert.equal(payload(notice.content).exit_code, 'not seen');
  // Parsing removes the escaping of the payload; the one backslash left comes from quoting the id
  // inside the instruction.
  assert.match(
    payload(notice.content).instruction,
    /tabIdOrName="t\\"1" and history_command_match_id="c1" if/,
  );
  // The second command has an empty terminal id, so its suggested arguments must fall back to the
  // tab's name.
  assert.match(
    buildUnfinishedExecCommandContinueInstruction([command, { ...command, terminalId: '' }]),
    /\n2\. command="make"\n {3}terminalId=""\n[\s\S]*args: tabIdOrName="Local", history_command_match_id="c1"$/,
  );

  const transfer = {
    transferId: 'f1',
    sourceTerminalId: 's',
    sourceTerminalName: 'S',
    targetTerminalId: 't',
    targetTerminalName: 'T',
    sourcePaths: ['/a'],
    targetDirPath: '/b',
  };
  // No error was given, so the key must be absent and not null.
  const cancelled = payload(buildFileTransferFinishedInsertion({ ...transfer, status: 'cancelled' }).content);
  assert.deepEqual([cancelled.target_output_may_be_incomplete, 'error' in cancelled], [true, false]);
  const success = payload(buildFileTransferFinishedInsertion({ ...transfer, status: 'success' }).content);
  assert.ok(!('target_output_may_be_incomplete' in success));
  // The warning is added behind the common instruction, which stays the same for every outcome.
  assert.ok(cancelled.instruction.startsWith(success.instruction));
});

test('the auditor of key sequences reads the rules that the model reads', () => {
  const { content } = createWriteStdinPolicyUserPrompt({ chars: ['\x03', 'ETX'] }).data;
  assert.match(
    String(content),
    /\nETX: End of Text \[Ctrl\+C\]\n[\s\S]*\nInput chars: \["\\u0003","ETX"\]\n/,
  );
});
