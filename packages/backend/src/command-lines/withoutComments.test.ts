import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { withoutComments } from './withoutComments.ts';

/** Each "§" begins a comment. The other signs are letters. */
const COMMANDS = [
  "rm old § it's done",
  "touch a#b \"c # d\" 'e # f' \\# \\ # $'g\\'# h' § i",
  `echo $# \${#x} \${x#y} \${x##*/} \${x:- # y} \${x/#a/ # b} $((16#ff)) § c`,
  '((x = 16#ff)); for ((i = 0; i < 2#11; i++)); do § a\n  echo a; § b\ndone',
  'case $x in § a\n  a#b) ;; § b\n  "#" | \\#*) ;;\nesac § c',
  '[[ $a == "#" && $a =~ ^#b ]] § c',
  'words=(a#b "# c" § d\n  e) § f',
  'touch c § a line ends here \\\ntouch next',
  "cat <<'END' && { § a\n# don't\n§END\nEND\n  echo a § b\n}".replace('§END', '# END'),
  'cat <<-END <<OTHER § a\n\t# $x $(echo "# y")\n\tEND\n# z\nOTHER\n§ b',
  'echo "$(ls § a\n)" <(ls § b\n) § c',
  'true && § a\n  echo a | § b\n  cat § c',
];

/** How bash itself repeats what it has read. */
function readByBash(command: string): string {
  const script = 'shopt -s extglob; eval "read() {\n$1\n}" && declare -f read';
  return execFileSync('bash', ['-c', script, 'bash', command], { encoding: 'utf8' });
}

test('a command loses its comments and nothing else', () => {
  for (const marked of COMMANDS) {
    const command = marked.replaceAll('§', '#');
    const code = withoutComments(command);
    assert.equal(code, marked.replace(/§.*/g, ''));
    assert.equal(readByBash(code), readByBash(command));
  }
  assert.equal(withoutComments('echo `ls # a` b # c'), 'echo `ls ` b ');
});

test('what cannot be read for sure stays as it is', () => {
  for (const command of ['echo "a # b', 'ls (#i)*.txt # a', 'foreach f (*) # a', "cat <<'#'\n# a\n#"]) {
    assert.equal(withoutComments(command), command);
  }
});
