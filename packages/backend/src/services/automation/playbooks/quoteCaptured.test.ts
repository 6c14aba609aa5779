/*
 * Checks that a value printed by a machine stays data once it is put into a later command. In two
 * tables "@" marks where the value goes, sorted by whether a shell reads that text a second time;
 * the first test puts each entry to both quoteCaptured and judgeLine, which have to agree on it.
 * The second test pins down single places, and the last has a real PowerShell print what arrives.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { judgeLine } from '../../../command-policy/judgeLine.ts';
import { quoteCaptured } from './quoteCaptured.ts';
import { TargetVariables } from './TargetVariables.ts';

/** In each of these, "@" comes to a shell once more, behind the quotes of the first. */
const READ_AGAIN = [
  'sudo sh -c "echo @"',
  '"bash" -lc "echo @"',
  'mksh -c "echo @"',
  'tcsh -c "echo @"',
  "su - app -lc 'a @'",
  'su app --command="a @"',
  'ssh -p 2 web "cd /; a @"',
  'eval @',
  `sh -c 'a'"@"`,
  'flock -w 5 /lock -c "a @"',
  'script -qc "a @" /dev/null',
  'echo "@" | bash',
  'echo "@" | grep a | sudo bash -s b',
  'if a; then echo "@"; fi | ssh -p 2 web',
  'echo @ | ssh web sudo bash',
  'echo @ | at now',
  'echo @ | /bin/su app',
  'bash <<< "a @"',
  '{ read -r a; sh; } <<< "@"',
  '. <(echo @)',
  'bash <(echo @)',
  'bash < <(echo @)',
  'echo @ > >(bash)',
  'echo @ | tee >(sudo sh)',
  'echo @ | . /dev/stdin',
  'ls | xargs -I{} sh -c "rm @/{}"',
  'echo "@" | xargs -I{} sh -c "rm {}"',
  '$SHELL -c "a @"',
  `for f in a; do echo "@"; done | sh`,
  `{ echo "@"; } | bash -s`,
  `(echo "@") | sh`,
  `printf '%s\\n' ls "@" | sh`,
  `echo -n "@" | sh`,
  '{ sh; } <<< "@"',
  '. /dev/stdin <<< "@"',
  'echo "@" | sudo -i',
  'echo "@" | doas -s',
  'autossh web "a @"',
  'pssh -H web "a @"',
  'ansible web -a "a @"',
  'bash -c -- "a @"',
  'eval $(echo "@")',
  'ssh web $(echo "@")',
  'ssh web "A=1 @"',
  'docker run --entrypoint sh image -c "a @"',
  'kubectl debug web --image=a -- sh -c "a @"',
  'unheard-of --option sh -c "a @"',
];

/**
 * Here one layer of quotes is enough, because "@" ends up as an argument, a file name or plain
 * input. In the first entry it reaches the inner shell as "$1", not as part of the script text.
 */
const READ_ONCE = [
  `sh -c 'echo "$1"' _ @`,
  'ssh web df; a "by ssh @"',
  'journalctl -u ssh -S "@"',
  'bash a.sh "@"',
  'grep -c "@" log',
  'echo @ | sudo sh -c "cat > /etc/motd"',
  'tar c @ | ssh -p 2 web "tar x"',
  'echo "@" | bash a.sh',
  'bash < "@"',
  'while read -r a; do :; done < <(echo "@")',
  'echo "@" > a',
  'printf %s @ | xargs rm',
  'diff <(echo @) old',
  'echo "@" | grep "$x"',
  'useradd -s /bin/bash -c "@" bob',
];

test('a captured value is refused, and a ban holds, wherever a shell reads a text again', () => {
  const split = (command: string) => command.split('@') as [before: string, after: string];
  const quote = (command: string) => {
    const [before, after] = split(command);
    // The semicolon matters: a value of plain characters only would come back as it is, even from
    // a place that refuses others.
    return quoteCaptured('a;b', before, 'posix', after);
  };
  const judge = (command: string) => {
    const [before, after] = split(command);
    // An odd number of quotes before "@" gives an even number of parts, so a quote is still open
    // and the value needs none of its own.
    const isQuoted = before.split(/["']/).length % 2 === 0;
    const line = before + (isQuoted ? 'a;touch F' : "'a;touch F'") + after;
    // With "allow" as the fallback, only the ban on touch can change the verdict, and "touch F"
    // becomes a command only where a shell reads the quoted text again.
    const rules = { allowlist: [], denylist: ['touch *'], asklist: [], nameCoversArguments: false };
    return judgeLine(line, { ...rules, fallback: 'allow', os: undefined });
  };
  for (const command of READ_AGAIN) {
    assert.equal(quote(command), undefined, command);
    assert.notEqual(judge(command), 'allow', command);
  }
  for (const command of READ_ONCE) {
    // Inside double quotes the answer is "'a;b'" with its double quotes, which close the open text
    // and start it again; a bare place gets 'a;b' alone. Both contain the part looked for.
    assert.ok(quote(command)?.includes("'a;b'"), command);
    assert.equal(judge(command), 'allow', command);
  }
});

test('a captured value is refused where no quoting holds', () => {
  // A here-document, backticks, a comment and arithmetic have reading rules of their own; a
  // trailing dollar or backslash would join with the first character of the value.
  for (const before of ['cat <<E\n', 'echo `a ', 'echo $', 'echo \\', '# note ', 'echo $((']) {
    assert.equal(quoteCaptured('a;b', before, 'posix'), undefined, before);
  }
  // The "$(" starts a fresh context within the double quotes, so the value stands bare there and
  // gets ordinary single quotes.
  assert.equal(quoteCaptured('a;b', 'echo "$(cat ', 'posix'), "'a;b'");
  assert.equal(quoteCaptured('$x"', 'echo "', 'powershell'), '`$x`"');
  assert.equal(quoteCaptured('=ls', 'echo ', 'posix'), "'=ls'");
  // The open quote alone would allow backticks, as above, but the words before it name a program
  // that reads the text once more.
  for (const before of ['iex "a ', 'cmd /c "a ', 'powershell -NoProfile -Command "a ']) {
    assert.equal(quoteCaptured('a;b', before, 'powershell'), undefined, before);
  }
});

/** In each of these, a captured value stands for itself, with all that is written around it. */
const POWERSHELL_TEXTS: [command: string, before: string, after: string][] = [
  ['{{v}}', '', ''],
  ['{{v}}\\x', '', '\\x'],
  ['C:\\a\\{{v}}', 'C:\\a\\', ''],
  ['C:\\a\\{{v}}\\x.log', 'C:\\a\\', '\\x.log'],
  ['{{v}}.log', '', '.log'],
  ['{{v}}{{n}}', '', '5'],
  ["'{{v}}'", '', ''],
  ['"{{v}} and $(1)"', '', ' and 1'],
  ['({{v}})', '', ''],
];
const CAPTURED = [
  'Running',
  'Get-Process',
  '',
  'C:\\my data',
  '-Recurse',
  "it's “so” ’ü’ 😀",
  '$(1+1) `n "x" {a;b|c&d} @(1),<#',
  '1500',
];

test('PowerShell takes a captured value as what it is, wherever it stands in a word', {
  skip: lacks('pwsh'),
}, () => {
  const fill = (command: string, value: string) => {
    const variables = new TargetVariables({ n: '5' }, 'powershell');
    variables.capture('v', value);
    return variables.fill(command);
  };
  const cases = POWERSHELL_TEXTS.flatMap((text) => CAPTURED.map((value) => [text, value] as const));
  // A single PowerShell process runs all cases, one output line for each. Joining the arguments
  // with "|" shows when a value has fallen apart into several words.
  const script = [
    '[Console]::OutputEncoding = [Text.UTF8Encoding]::new()',
    'function f { $args -join "|" }',
    ...cases.map(([[command], value]) => fill(`f ${command}`, value)),
    fill('if ({{v}} -eq "Running") { "equal" }', 'Running'),
  ];
  // PowerShell expects an encoded command as Base64 of UTF-16LE; this also keeps the quotes in the
  // script away from argument parsing.
  const encoded = Buffer.from(script.join('\n'), 'utf16le').toString('base64');
  const { stdout } = spawnSync('pwsh', ['-NoProfile', '-EncodedCommand', encoded], { encoding: 'utf8' });
  const expected = cases.map(([[, before, after], value]) => before + value + after);
  assert.deepEqual(stdout.split('\n'), [...expected, 'equal', '']);
});
