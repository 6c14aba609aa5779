/*
 * Pins down the plain functions behind the banners: unwrapping output, parsing diffs, shortening
 * titles, summing up groups and keeping flags. No component is rendered. The group lines are
 * compared with the English texts, so a change of wording there fails here too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { UNSEEN_END_NOTES } from '@tovrel/shared/terminals/unseenEnds.ts';
import { en } from '../../shell/i18n/translations.ts';
import { mergeChatBannerUiState, pruneChatBannerUiStateForSession } from './chatBannerUiState.ts';
import { parseDiff } from './parseDiff.ts';
import { describeStepGroup, shortenSubToolTitle } from './stepDescriptions.ts';
import { unwrapCommandOutput } from './unwrapCommandOutput.ts';
import { unwrapToolAnswer } from './unwrapToolAnswer.ts';

const framed = (text: string) => `<terminal_content>\n${text}\n</terminal_content>`;

test("the model's frame leaves a command's output; notes and the output's own tags stay", () => {
  // The frame reaches from the first opening tag to the last closing one, so only the outer pair
  // goes. The literal `$1` must come through unexpanded.
  assert.equal(unwrapCommandOutput(`Ended:\n${framed(framed('$1'))}\nCut.`), `Ended:\n${framed('$1')}\nCut.`);
  assert.equal(unwrapCommandOutput('User rejected command: ls'), 'User rejected command: ls');
  assert.equal(unwrapCommandOutput(`${framed('up')}\n${UNSEEN_END_NOTES.unreported}`), 'up');
  // The blank rows below a prompt are trimmed, along with the space after it.
  assert.equal(unwrapCommandOutput(`Ended:\n${framed(`vm$ ${'\n'.repeat(30)}`)}`), 'Ended:\nvm$');
  const screen = `The current visible state of the terminal tab "Local" is:\n${framed('vm$ top')}`;
  assert.equal(unwrapCommandOutput(`Error: It is busy.\n\n${screen}\n\nIf you need to`), 'It is busy.');
});

test("a tool's answer marks each output in it for people", () => {
  // Here the match is lazy, so two frames stay two outputs, and the blank line gets its marker as
  // well.
  assert.equal(
    unwrapToolAnswer(`1. ok\n${framed('a\n\n$1')}\n2. FAILED\n${framed('full')}`),
    '1. ok\n  | a\n  | \n  | $1\n2. FAILED\n  | full',
  );
});

test('inside a hunk, lines that look like file headers are changes', () => {
  // The first hunk owns two old and two new lines. `--- comment` and `+++i` take one each and `
  // same` takes the last of both, so at `--- c` nothing is left and it counts as a header again.
  // The final `ctx` is the empty piece after the last newline.
  const diff = '--- a\n+++ b\n@@ -1,2 +1,2 @@\n--- comment\n+++i\n same\n--- c\n+++ d\n@@ -0,0 +1 @@\n+new\n';
  const { lines, added, removed } = parseDiff(diff);
  assert.equal(lines.map(({ kind }) => kind).join(' '), 'meta meta meta del add ctx meta meta meta add ctx');
  assert.deepEqual([added, removed], [2, 1]);
});

test('a long title keeps its lead and its end', () => {
  // Of 69 characters, the lead and the dots take 9, which leaves the last 31 for a total of 40.
  assert.equal(shortenSubToolTitle(`Read: ${'a'.repeat(32)}${'b'.repeat(31)}`), `Read: ...${'b'.repeat(31)}`);
  // A colon at index 17 is too late for a lead, so 37 characters follow the dots.
  assert.equal(shortenSubToolTitle(`${'a'.repeat(17)}: ${'b'.repeat(37)}`), `...${'b'.repeat(37)}`);
});

test('a group of steps is summed up in one line', () => {
  const step = (type: UiMessage['type'], metadata: UiMessage['metadata'], streaming = false): UiMessage => ({
    id: '',
    role: 'assistant',
    content: 'ls',
    timestamp: 0,
    type,
    metadata,
    streaming,
  });
  const [ok, failed] = [step('command', { exitCode: 0 }), step('command', { exitCode: 2 })];
  const unseen = step('command', { exitCode: -1, unseen: 'unreported', tabName: 'web-01' });
  const background = step('command', { isNowait: true });
  const warning = step('sub_tool', { subToolLevel: 'warning' });
  // Each expectation joins state, text and info. A bare `@@` gives no line counts, so `--- c`
  // after it is a removal: +2/-1.
  const cases: [UiMessage[], string][] = [
    [[step('file_edit', { filePath: '/a', diff: '@@\n+a\n+b\n--- c' })], 'ok|edit /a|+2/-1'],
    [[ok, ok], 'ok|Done · 2 steps|'],
    [[unseen], 'unseen|$ ls|on web-01 · exit code not seen'],
    [[ok, background], 'unseen|2 steps|goes on in the tab'],
    [[ok, unseen], 'unseen|Done · 2 steps|1 not seen'],
    [[ok, failed, warning], 'failed|Failed · 3 steps|1 failed'],
    [[warning, warning], 'warning|Done with warnings · 2 steps|2 warnings'],
    [[failed, step('command', {}, true)], 'streaming|$ ls|2 steps'],
    [[step('sub_tool', { subToolLevel: 'warning' }, true)], 'streaming|ls|1 warning'],
  ];
  for (const [steps, expected] of cases) {
    const { state, text, info } = describeStepGroup(steps, en.chat.banners);
    assert.equal([state, text, info].join('|'), expected);
  }
});

test('banner flags stay the same object unless they change, and other sessions keep theirs', () => {
  // `s2::b` shares its message id with `s1::b`, so pruning must compare the session's prefix to
  // keep it.
  const state = { 's1::a': { expanded: true }, 's1::b': { expanded: false }, 's2::b': { isSkipping: true } };
  assert.equal(mergeChatBannerUiState(state, 's1::a', { expanded: true }), state);
  assert.equal(pruneChatBannerUiStateForSession(state, 's1', ['a', 'b']), state);
  assert.deepEqual(Object.keys(pruneChatBannerUiStateForSession(state, 's1', ['a'])), ['s1::a', 's2::b']);
});
