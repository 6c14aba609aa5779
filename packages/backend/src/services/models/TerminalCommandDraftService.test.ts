/*
 * Drives the command draft service against a scripted model, with plain objects in place of
 * terminals and settings. The tests share one endpoint and one list of captured log lines, both
 * set up before the first test, so requests and lines pile up across them. They cover the ways of
 * asking, the refusals and their order, the retry, the secrecy of the log and the removal of a
 * fence.
 */
import assert from 'node:assert/strict';
import { after, before, mock, test } from 'node:test';
import type { BackendSettings, ModelItem } from '@tovrel/shared/settings/settings.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import {
  type AnswerPart,
  type ScriptedModel,
  startScriptedModel,
} from '@tovrel/testing/model/scriptedModel.ts';
import { normalizeDraftCommand, TerminalCommandDraftService } from './TerminalCommandDraftService.ts';

/**
 * The blanks around the prompt are expected to be gone from the message that the model receives.
 */
const REQUEST = { terminalId: 't', prompt: ' restart it ', profileId: 'p' };

let endpoint: ScriptedModel;
const logged: unknown[] = [];
before(async () => {
  endpoint = await startScriptedModel();
  // Start and finish, retries and failures use different levels, so all three are captured.
  for (const level of ['log', 'warn', 'error'] as const) {
    mock.method(console, level, (...line: unknown[]) => logged.push(line));
  }
});
after(() => {
  mock.restoreAll();
  return endpoint.close();
});

/**
 * Without overrides the model item claims no capability, which selects the last way of asking.
 */
function createService(item: Partial<ModelItem> = {}, screen = 'nginx: failed'): TerminalCommandDraftService {
  const { apiKey, baseUrl } = endpoint;
  const terminal = { id: 't', title: 'web', type: 'ssh' } as TerminalRecord;
  const terminals = {
    getTerminalById: (id: string) => (id === 't' ? terminal : undefined),
    getRecentOutput: () => screen,
  };
  const models = {
    profiles: [
      { id: 'p', name: 'P', globalModelId: 'm' },
      { id: 'keyless', name: '', globalModelId: 'none' },
    ],
    items: [{ id: 'm', model: 'fake-main', apiKey, baseUrl, ...item }],
  } as BackendSettings['models'];
  return new TerminalCommandDraftService(terminals, { getSettings: () => ({ models }) });
}

test('a draft is asked in the way that the model supports', async () => {
  const command = 'systemctl restart nginx';
  // The trailing newline must not survive into the draft.
  const args = { command: `${command}\n` };
  // With both capabilities set, the plain JSON answer shows that structured output is preferred to
  // a tool call. The last case accepts a call under another name, with prose before its JSON.
  const cases: { item: Partial<ModelItem>; answer: AnswerPart }[] = [
    {
      item: { supportsStructuredOutput: true, supportsObjectToolChoice: true },
      answer: JSON.stringify(args),
    },
    { item: { supportsObjectToolChoice: true }, answer: { call: 'exec_command', args } },
    { item: {}, answer: { call: 'run', args: `Here: ${JSON.stringify(args)}` } },
  ];
  for (const { item, answer } of cases) {
    endpoint.expect([answer]);
    assert.deepEqual(await createService(item).generateCommandDraft(REQUEST), { command });
  }
  // Takes the latest request, the one of the case without capabilities, whose user message ends
  // with the tool instruction.
  const [system, user] = endpoint.requests.at(-1)!.body.messages;
  assert.match(String(system?.content), /^You are Korvash Terminal Command Draft\.\n/);
  assert.equal(
    user?.content,
    [
      'CURRENT_TERMINAL_TAB:\nID: t\nTitle: web\nType: ssh\nRuntime State: unknown\nRemote OS: unknown',
      'System Info: Unavailable\n\nRECENT_VISIBLE_OUTPUT_LAST_100_LINES:\n<terminal_content>\nnginx: failed',
      '</terminal_content>\n\nUSER_REQUEST:\nrestart it\n\nYou must return the answer by calling tool "exec_command".',
      'Do not return plain text.\nDo not include waitMode or tabIdOrName.\nReturn only one tool call.',
    ].join('\n'),
  );
});

test('a failed draft says why, and a busy endpoint is asked again', async () => {
  const service = createService();
  // The fourth case has two unknown ids and shows that the terminal is looked up before the
  // profile.
  const cases: [request: object, message: string][] = [
    [{}, 'Missing terminalId.'],
    [{ ...REQUEST, prompt: ' ' }, 'Missing prompt.'],
    [{ ...REQUEST, profileId: undefined }, 'Missing profileId.'],
    [{ ...REQUEST, terminalId: 'x', profileId: 'x' }, 'Terminal not found: x'],
    [{ ...REQUEST, profileId: 'x' }, 'Command draft profile not found: x'],
    [{ ...REQUEST, profileId: 'keyless' }, 'Command draft global model is invalid for profile: keyless'],
  ];
  for (const [request, message] of cases) {
    await assert.rejects(service.generateCommandDraft(request), { message });
  }
  // One blank has length 1 and so meets the schema's minimum, but nothing is left of it after
  // trimming.
  endpoint.expect([{ call: 'exec_command', args: { command: ' ' } }]);
  await assert.rejects(service.generateCommandDraft(REQUEST), /empty command draft/);
  // The first attempt is turned away as busy and the second gets the command.
  endpoint.expect([{ status: 503, error: { message: 'busy' } }]);
  endpoint.expect([{ call: 'exec_command', args: { command: 'mysql --password=hunter2222' } }]);
  assert.deepEqual(await service.generateCommandDraft(REQUEST), { command: 'mysql --password=hunter2222' });
  // The caller receives the command unchanged, while the log may hold only a redacted preview.
  assert.ok(!JSON.stringify(logged).includes('hunter2222'));
});

test('only a fence around the whole answer is taken off', () => {
  // In the second case the inner fence stays, because the outer pair is the first and the last.
  // The third keeps its fence, since a plus sign is not allowed in the label, and the fourth has
  // text before it.
  const cases = [
    ['```bash\r\nls\r\n```\n', 'ls'],
    ['```\na\n```\nb\n```', 'a\n```\nb'],
    ['```c++\nls\n```', '```c++\nls\n```'],
    ['Run:\n```\nls\n```', 'Run:\n```\nls\n```'],
    ['\t"a b"\rc ', '"a b"\nc'],
  ] as const;
  for (const [given, expected] of cases) assert.equal(normalizeDraftCommand(given), expected);
});
