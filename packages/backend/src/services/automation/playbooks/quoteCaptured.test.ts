import assert from 'node:assert/strict';
import { test } from 'node:test';
import { judgeLine } from '../../../command-policy/judgeLine.ts';
import { quoteCaptured } from './quoteCaptured.ts';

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
    return quoteCaptured('a;b', before, 'posix', after);
  };
  const judge = (command: string) => {
    const [before, after] = split(command);
    const isQuoted = before.split(/["']/).length % 2 === 0;
    const line = before + (isQuoted ? 'a;touch F' : "'a;touch F'") + after;
    const rules = { allowlist: [], denylist: ['touch *'], asklist: [], nameCoversArguments: false };
    return judgeLine(line, { ...rules, fallback: 'allow', os: undefined });
  };
  for (const command of READ_AGAIN) {
    assert.equal(quote(command), undefined, command);
    assert.notEqual(judge(command), 'allow', command);
  }
  for (const command of READ_ONCE) {
    assert.ok(quote(command)?.includes("'a;b'"), command);
    assert.equal(judge(command), 'allow', command);
  }
});

test('a captured value is refused where no quoting holds', () => {
  for (const before of ['cat <<E\n', 'echo `a ', 'echo $', 'echo \\', '# note ', 'echo $((']) {
    assert.equal(quoteCaptured('a;b', before, 'posix'), undefined, before);
  }
  assert.equal(quoteCaptured('a;b', 'echo "$(cat ', 'posix'), "'a;b'");
  assert.equal(quoteCaptured('$x"', 'echo "', 'powershell'), '`$x`"');
  assert.equal(quoteCaptured('=ls', 'echo ', 'posix'), "'=ls'");
  for (const before of ['iex "a ', 'cmd /c "a ', 'powershell -NoProfile -Command "a ']) {
    assert.equal(quoteCaptured('a;b', before, 'powershell'), undefined, before);
  }
});
