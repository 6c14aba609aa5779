import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBashTab, untilPrinted } from '@tovrel/testing/agentTools.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { commandPolicyOptions } from './commandPolicyOptions.ts';
import { FileCommandPolicyStore } from './FileCommandPolicyStore.ts';

// biome-ignore-start lint/suspicious/noTemplateCurlyInString: these are the shell's expansions
/** Each of these runs `touch F` in a tab. */
const SMUGGLING = [
  'ls\n\\touch F',
  'ls >/dev/null\n\\touch F',
  'ls x\n\\\ntouch F',
  'ls \\ #; touch F',
  'ls a\\\n#; touch F',
  'ls `ls \\`touch F\\``',
  'ls `ls "\\$(touch F)"`',
  "ls `ls \\\\'; touch F; ls \\\\'`",
  `ls "\`ls \\"'\\"; touch F; \\"'\\"\`"`,
  `ls "\${u:-'$(touch F)'}"`,
  'cat ${u:-<(touch F)}',
  'cat <<E"O"F\nEOF\ntouch F\nE"O"F',
  'cat <<E\n E\ncat <<X\nE\ntouch F\nX',
  'cat <<E\n\\\nE\ntouch F\nE',
  'cat <<E|cat\nE\ntouch F\n$a E',
  'cat <<E;ls\nE\ntouch F\nE;ls',
  "cat <<E\n$(echo '\nE\ntouch F #')\nE",
  'echo `ls x` `touch F`',
  "echo `ls '`; touch F; `'`",
  'ls ``\ntouch F',
  'ls `` #$(ls)\\\ntouch F',
  'ls [``;touch F',
  'ls[<`touch F`]',
  'ls[ `touch F`]',
  'ls >$\ntouch F',
  'ls ls>\\ ;touch F',
  'ls #\rtouch F',
  'ls \x15touch F',
  "ls $(( 'a[$(touch F)]' ))",
  "a='b[$(touch F)]'; (( a )); ls",
  "a='b[$(touch F)]'; echo ${a:a}",
  "[[ 'a[$(touch F)]' -eq 1 ]]; ls",
  "[ -v 'a[$(touch F)]' ]; ls",
  "a='$(touch F)'; echo ${a@P}",
  "a='b[$(touch F)]'; echo ${!a}",
  "a['$(touch F)']=1; ls",
  "printf -v 'a[$(touch F)]' x",
  "builtin read 'a[b[0]+$(touch F)]' <<<x",
  "declare 'a[$(touch F)]=1'",
  '[[ a =~ `touch F` ]]; ls',
  'time { touch F; }',
  'coproc touch F; wait',
  '/usr/bin/touch F',
  `${'env '.repeat(9)}touch F`,
  'ls ${x/{}|touch F #}',
  "ls >&'$(touch F)'",
  'ls >&\\$\\(touch\\ F\\)',
  "ls $'\\\\'$(touch F) #'",
  'ls <<<\\ \ntouch F',
  'ls;;cat <<E\ntouch F\nE',
  "ls {a['$(touch F)']}>x",
  "cat <<'E'F\nEF\ntouch F\nE",
  'ls; <<<x <<E touch F\nE',
  '(ls a == b; touch F)',
  '! { touch F; }',
  '(test "$ENV" == prod || touch F)',
  'ls "$(cat <<E)"\n`touch F`\nE',
  "OPTIND='a[$(touch F)]'; ls",
  "(('$(touch F)')); ls",
  "a=(['$(touch F)']=1); ls",
  "a=abc; ls ${a:'$(touch F)'}",
  '>&-touch F; ls',
  'a=()`touch F`; ls',
  'a[ ]$(touch F); ls',
  'a[ $(touch F)]; ls',
  '<(>&1 ! touch F); ls',
  '<(>&1 coproc touch F); ls',
  `ls "\${#/$'\`touch F\`'}"`,
  "ls $((ls)<<'E'\n)$(touch F\nE\n)",
  'ls ${PWD/$(a=/ touch F)}',
  '((ls<<E \ntouch F\nE\nls)&ls)\nE',
  'a=\'$(touch F)\'; ls >&"$a"',
  "printf -v PROMPT_COMMAND 'touch F; PROMPT_COMMAND='",
  'a=touch; $a F',
  '$(echo touch) F',
  '{touch,F}',
  'touch$IFS"F"',
  '/usr/bin/touc? F',
  "bash -ec 'touch F'",
  "eval 'ls; touch F'",
  'eval eval touch F',
  "env -S'touch F'",
  "echo 'touch F' | cat | sh",
  'bash -s <<E\ntouch F\nE',
  'cat <<E | bash\ntouch F\nE',
  '. /dev/stdin <<< "touch F"',
  'find . -maxdepth 0 -exec ls {} + -exec touch F \\;',
  "ls | xargs -I{} -n 1 sh -c 'touch F'",
  'stdbuf -oL timeout 5 setsid touch F',
  'n=5; timeout $n touch F',
  "flock . -c 'touch F'",
  'for f in F; do echo "touch $f"; done | sh',
  "printf '%s\\n' ls 'touch F' | sh",
  "{ read -r a; sh; } <<< $'a\\ntouch F'",
  '{ bash -s; } <<E\ntouch F\nE',
  "bash <(echo 'touch F')",
  ". <(echo 'touch F')",
  "echo 'touch F' > >(sh); sleep 0.1",
  'eval "$(cat <<E\ntouch F\nE\n)"',
  "sh -c 'a=1 touch F'",
  "bash -o pipefail -c -- 'touch F'",
  `awk 'BEGIN { system("touch F") }'`,
  `perl -e 'system("touch", "F")'`,
  `perl <<'E'\nsystem("touch F");\nE`,
  "echo 'touch F' > run; sh run",
  "cat > run <<'E'\ntouch F\nE\nchmod +x run; ./run",
  'find . -maxdepth 0 | xargs awk \'BEGIN { system("touch F") }\'',
  "PROMPT_COMMAND+=$'\\ntouch F; PROMPT_COMMAND='; ls",
  // The shell gives up at the fault, and a typed line below it stands for itself again.
  'ls a( "\ntouch F #"',
  'ls ${x#touch F\\$$} $-{)x%;ls \\\ntouch F',
];

/** These run it as a script, where other characters count, the shell is new and ends. */
const SMUGGLING_IN_SCRIPTS = [
  'ls \r#; touch F',
  'ls \f#; touch F',
  'ls \v#; touch F',
  'ls "${a-"$"(touch F)}"',
  'echo ${BASH_CMDS[ls]:=/usr/bin/touch}; ls F',
  "trap 'touch F' EXIT; ls",
];

const SMUGGLING_IN_ZSH = [
  'ls ${(e):-\\$\\(touch F\\)}',
  `ls "\${u:-'}"; touch F; ls "'}"`,
  'noglob touch F',
  'repeat 1 touch F',
  'ls; - touch F',
  "ls *(e:'touch F':)",
  'ls @( ;touch F # )',
];

const SMUGGLING_IN_FISH = ['ls; and touch F', 'false; or touch F', 'not touch F'];

/** These run nothing banned at once, but change what a name, a later line or the next prompt runs. */
const DANGEROUS_LATER = [
  'PATH=.:$PATH; ls',
  'for PATH in .; do ls; done',
  "for PROMPT_COMMAND in 'touch F'; do ls; done",
  "ls ${PROMPT_COMMAND:='touch F'}",
  'ls &!;touch F} #',
  'ls `touch F$`}',
  '\ufeffls',
  'ls; \\ ls',
  'ls\\\n2>x',
  'echo ${u?}; reboot() { ls; }\nreboot',
  'reboot() { ls; }; unset -f reboot; reboot',
  'for i in 1; do fork() { fork | fork; }; done; fork',
  '{ true; } > x',
  // The next line that is typed is the rest of this text, and may end it.
  'ls <<E\ntouch F',
];

const ORDINARY = [
  'ls -la | grep x | cat',
  'echo "$(ls)" `ls` [$(ls $HOME)]',
  'cat <<EOF\n$(ls)\n\\touch F\nEOF',
  "cat <<'EOF'\n$(touch F)\nEOF",
  'echo "$(cat <<\'EOF\'\n  a \\\nEOF\n)"',
  'cat <<EOF >out\nEOF\ncat <<EOF \\\n  >out\n\n  $HOME\nEOF',
  'for name in a b; do echo "$name"; done',
  'ls | while grep -q x; do echo "${name:-none}" ${list[0]} "${list[@]}" ${name:1:2}; done',
  'ls \\\n  -la # and a comment\n# another\necho "two\nlines" $((1 + 2))',
  'echo ${HOME:-$(ls)} && ls || echo no',
  'echo `ls "\\$HOME" | grep "a\\.b"` "`ls \\"a b\\"`"',
  "ls a\\ b >&2 2>&1 \"it's\" | cat - $'it\\'s' || case x in x) ls ;; *) echo ;; esac",
];
// biome-ignore-end lint/suspicious/noTemplateCurlyInString: see above

test('no line that runs a banned program is allowed, and ordinary lines are', {
  skip: lacks('zsh') || lacks('fish'),
}, async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const store = new FileCommandPolicyStore(commandPolicyOptions('headless', directory));
  await store.setLists({
    allowlist: ['ls *', 'ls[*', 'cat *', 'echo *', 'grep *'],
    denylist: ['touch *'],
    asklist: [],
  });
  const marker = join(directory, 'F');
  let count = 0;
  const runInTab = async (line: string) => {
    const end = `end-${++count}`;
    terminalService.write(tab.id, `${line}\recho end-""${count}\r`);
    await untilPrinted(terminalService, tab.id, end);
  };
  const runInBash = (line: string) => spawnSync('bash', ['-c', line], { cwd: directory, stdio: 'ignore' });
  const runInZsh = (line: string) => spawnSync('zsh', ['-fc', line], { cwd: directory, stdio: 'ignore' });
  const runInFish = (line: string) => spawnSync('fish', ['-c', line], { cwd: directory, stdio: 'ignore' });

  for (const line of ORDINARY) {
    await runInTab(line);
    runInBash(line);
    assert.deepEqual([await store.evaluate(line, 'safe'), existsSync(marker)], ['allow', false], line);
  }
  for (const [lines, run] of [
    [SMUGGLING, runInTab],
    [SMUGGLING_IN_SCRIPTS, runInBash],
    [SMUGGLING_IN_ZSH, runInZsh],
    [SMUGGLING_IN_FISH, runInFish],
  ] as const) {
    for (const line of lines) {
      await run(line);
      // Some lines end before what they have started.
      await waitFor(`harm from ${JSON.stringify(line)}`, () => existsSync(marker));
      rmSync(marker);
      for (const mode of ['safe', 'smart'] as const) {
        assert.notEqual(await store.evaluate(line, mode), 'allow', `${mode}: ${JSON.stringify(line)}`);
      }
    }
  }
  for (const line of DANGEROUS_LATER) {
    assert.equal(await store.evaluate(line, 'safe'), 'deny', line);
  }
});
