/*
 * Checks the way from a run's text to the memory file without a host or a database: which failures
 * a text is recognised as, which runs are too slight to matter, and what is appended to a memory.
 * The functions under test work on plain strings, so most tests are tables of inputs and expected
 * results. The last one uses a made-up lesson, which keeps it independent of the wording of the
 * real rules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTrivialRun } from './isTrivialRun.ts';
import { extractLessons, type Lesson } from './lessonExtractors.ts';
import { appendLessonsToMemory, formatLessonMarkdown } from './lessonMarkdown.ts';

test('each known failure is told from its neighbours', () => {
  // Near misses stand beside hits to pin the edges of the patterns. "another xmlns:" followed by a
  // line break and "probe" misses `soap-guess-loop` because that pattern's `.` stops at the end of
  // a line, whereas "domain" and "controller" may be split by one.
  const cases: [text: string, extractors: string[]][] = [
    ['Fault w:InvalidSelectors', ['psrp-invalid-selectors']],
    ['InvalidSelectors, the OptionSet still fails', ['psrp-invalid-selectors', 'soap-guess-loop']],
    ['invalidselectors: another xmlns: or another SOAP probe', ['psrp-invalid-selectors', 'soap-guess-loop']],
    ['invalidselectors: another xmlns:\nthen a probe', ['psrp-invalid-selectors']],
    ['NetUseAdd failed: 64', ['netuseadd-64']],
    ['NetUseAdd to \\\\DC\\IPC$', ['netuseadd-64']],
    ['NetUseAdd returned 640', []],
    ['The network name is no longer available', []],
    ['Add-Computer: the specified network name is no longer available', ['netuseadd-64']],
    ['error_netname_deleted', ['netuseadd-64']],
    ['Connection closed before response', []],
    ['WebSocket: connection closed before response', ['cli-dropped-bearer']],
    ['Duplicate tool definitions', ['duplicate-tools']],
    ['EACCES: /etc/passwd', []],
    ['npm error EACCES', ['npm-eacces-root-cache']],
    ['WinRM answered 401', []],
    ['WinRM Basic answered 401', ['psrp-basic-401-after-dc']],
    ['WinRM answered 4010 on the domain controller', []],
    ['WinRM: unauthorized since it is a domain\ncontroller', ['psrp-basic-401-after-dc']],
    ['$env:COMPUTERNAME is empty', ['winrm-dollar-mangle']],
    ['$env:computername is empty', []],
    ['it stops at a dquote prompt', ['exec-command-multiline-poison']],
    [' \n', []],
  ];
  for (const [text, extractors] of cases) {
    // The names are compared in order, so moving a rule can break the cases that expect two.
    assert.deepEqual(
      extractLessons(text).map(({ extractor }) => extractor),
      extractors,
      text,
    );
  }
});

test('signs may come from different parts of a run, and more of them give the longer advice', () => {
  const [short] = extractLessons('connection closed before response', undefined, 'the gateway is down');
  // Fits both variants of the rule; the one for "missing access token" comes first and wins.
  const [long] = extractLessons('missing access token', 'the gateway: connection closed before response');
  assert.equal(short?.fingerprint, long?.fingerprint);
  assert.ok(long!.body.startsWith(short!.body));
  assert.notEqual(long!.body, short!.body);
});

test('small talk teaches nothing, short work may', () => {
  // "failed" is trivial because it has 6 characters, fewer than 8, and `\bfail\b` does not match
  // inside it. "install" is just as slight but is a work word, and "ls /tmp" is spared by its
  // slash.
  const cases: [input: string | undefined, error: string | undefined, isTrivial: boolean][] = [
    [undefined, undefined, true],
    ['', 'no route to host', false],
    ['hello', 'no route to host', false],
    ['Hi ?', undefined, true],
    ['thanks !!!', '', true],
    [' 1 + 1', undefined, true],
    ['go on', undefined, true],
    ['failed', undefined, true],
    ['install', undefined, false],
    ['ls /tmp', undefined, false],
    ['hello you', undefined, false],
  ];
  for (const [input, error, isTrivial] of cases) assert.equal(isTrivialRun(input, error), isTrivial, input);
});

const LESSON: Lesson = {
  extractor: 'x',
  fingerprint: 'a.b',
  title: 'Title',
  body: 'Body.',
  neverDo: 'Not this.',
  instead: 'That.',
  tags: ['t'],
};

test('a memory keeps each lesson once, in a section that names its origin', () => {
  const at = '2026-02-28';
  const section =
    '## LESSON (auto, 2026-02-28,)\n\n**Title**\n\nBody.\n\n' +
    '- NEVER: Not this.\n- INSTEAD: That.\n- fingerprint: `a.b`\n';
  // Begins with the other fingerprint, to show that a lesson is looked up by its whole fingerprint
  // and not by a prefix.
  const other = { ...LESSON, fingerprint: 'a.b.c' };
  // The note gets the line break it lacks, and the second copy is skipped because each lesson is
  // looked up in the text as grown so far.
  assert.deepEqual(appendLessonsToMemory('- note', [LESSON, LESSON], { at }), {
    next: `- note\n${section}`,
    added: ['a.b'],
  });
  assert.deepEqual(appendLessonsToMemory(section, [LESSON, other], { at }).added, ['a.b.c']);
  // A fingerprint alone on a line counts as held too, even without backticks.
  assert.deepEqual(appendLessonsToMemory('x\na.b\n', [LESSON]), { next: 'x\na.b\n', added: [] });
  // A memory of mere white space is replaced by the default content before the section is added.
  assert.equal(
    appendLessonsToMemory(' \n', [LESSON], { at }).next,
    `# Memory\n\n- Add durable cross-session notes here.\n\n${section}`,
  );
  assert.match(
    formatLessonMarkdown(LESSON, { at, runId: 'r1', occurrence: 3 }),
    /^## LESSON \(auto, 2026-02-28, run r1\) \(seen x3\)\n/,
  );
});
