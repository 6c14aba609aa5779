import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { lacks } from '@tovrel/testing/lacks.ts';
import { OTHER_BASHES, openShellTab, type ShellPlace, until } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

const UNKNOWN = -1;
const HUNDRED_LINES = Array.from({ length: 100 }, (_, index) => index + 1).join('\n');
/** Longer than a line that a terminal keeps. */
const LONG_COMMAND = `printf %s ${'x'.repeat(5000)} | wc -c`;
const NO_PASTE = { '.inputrc': 'set enable-bracketed-paste off\n' };

/** A recalled command waits to be confirmed, and Ctrl-F opens a picker whose choice the return key puts on the line. */
const RECALLING: Record<string, string> = {
  bash: `shopt -s histverify; pick() { printf %s: pick; head -c1 >/dev/null; READLINE_LINE=$(printf 'rm -f %s ' picked); READLINE_POINT=99; }; bind -x '"\\C-f": pick'`,
  zsh: `bindkey -v; setopt histverify; pick() { printf '\\n%s:' pick; read -sk1; LBUFFER=$(printf 'rm -f %s ' picked); zle reset-prompt; }; zle -N pick; bindkey '^F' pick`,
};

const PLACES: Record<string, ShellPlace> = {
  ...Object.fromEntries(OTHER_BASHES.map((shell) => [shell, { shell }])),
  bash: { shell: 'bash' },
  'bash without bracketed paste': { shell: 'bash', startFiles: NO_PASTE },
  zsh: { shell: 'zsh', startFiles: { '.zshrc': 'setopt nounset; precmd() { echo from-precmd }' } },
};

for (const isRemote of [false, true]) {
  for (const [name, base] of Object.entries(PLACES)) {
    const isOtherVersion = OTHER_BASHES.includes(base.shell);
    if (isOtherVersion && isRemote) continue;
    const place = { ...base, isRemote };
    const where = `${name}${isRemote ? ' over SSH' : ''}`;

    test(`${where}: a command means what it means in a script`, async (t) => {
      const { run, home } = await openShellTab(t, place);
      const cases: [command: string, output: string, exitCode?: number][] = [
        ['touch main.c a.tmp data.db', ''],
        ["cat > Makefile <<'E'\nall:\n\techo 100% 'hi'\\!\nE", ''],
        ["echo 'a\tb' | tr '\\t' -", 'a-b'],
        ["echo A\recho B | tr '\\r' -; (exit 4)", 'A-echo B', 4],
        ['rm -f a.tmp # keeps data.db\nls data.db', 'data.db'],
        ["# don't fail\necho ok", 'ok'],
        ['# only\n# remarks', ''],
        ['^ok^again 2>/dev/null', '', 127],
        ["printf '\\033c'; echo after", 'after'],
        ["printf '\\033[?1049h'", ''],
        ['seq 100; (exit 2)', HUNDRED_LINES, 2],
        ["printf '\\033[?1049l'", ''],
        ["printf '\\033[5;10r\\033[?7l\\033(0'", ''],
        ['seq 100; printf %0200d 7', `${HUNDRED_LINES}\n${'7'.padStart(200, '0')}`],
        ["printf '\\033[r\\033[?7h\\033(B'", ''],
        // As in a session log that somebody reads.
        ["printf '\\033]1337;korvash_precmd;ec=0;n=%s\\a' $(seq 50); (exit 4)", '', 4],
        // The shell's own report follows it.
        ["printf '\\033]1337;korvash_precmd;ec=0;cwd_b64=L2V0Yw==;'; (exit 4)", '', 4],
        ['echo __KORVASH_TASK_FINISH__::ec=0; (exit 4)', '', 4],
      ];
      for (const [command, output, exitCode = 0] of cases)
        assert.deepEqual(await run(command), [output, exitCode], command);
      assert.equal(readFileSync(join(home, 'Makefile'), 'utf8'), "all:\n\techo 100% 'hi'\\!\n");
      for (const broken of ['ls;;', 'if true; then :; fi fi', "echo 'open"]) {
        assert.notEqual((await run(`${broken}\ntouch unreached`))[1], 0, broken);
      }
      assert.ok(!existsSync(join(home, 'unreached')));

      await run('set -x');
      assert.doesNotMatch(String(await run('true')), /korvash/);
      await run('set +x');
      assert.deepEqual(
        await run('echo bye; exit 3').then(([output, code]) => [String(output).split('\n')[0], code]),
        ['bye', 3],
      );
    });

    test(`${where}: Ctrl-C ends a command with all its lines`, async (t) => {
      const { service, run, type, screen, home } = await openShellTab(t, place);
      const interrupt = async (name: string, remark = '') => {
        const result = run(`sh -c 'echo "$0" begun; exec sleep 600' ${name}${remark}\ntouch ${name}`);
        await until(() => screen().includes(`${name} begun`));
        service.write('tab', '\x03');
        const [, exitCode] = await result;
        await run('true');
        assert.ok(!existsSync(join(home, name)), `${name}: the second line has run`);
        return exitCode;
      };
      const interrupted = base.shell === 'bash-3.2' ? 1 : 130;
      assert.equal(await interrupt('plain'), interrupted);
      assert.equal(await interrupt('commented', ' # takes long'), interrupted);
      await type("PS1='root@db:~# ' bash --norc\r", /^root@db/m);
      await interrupt('nested');
    });

    test(`${where}: a command never joins what somebody has left on the line`, async (t) => {
      const { service, run, refusal, type, leave, home } = await openShellTab(t, place);
      await run('touch data.db');
      await type('rm -f ', /rm -f/);
      leave();
      assert.match(await refusal('ls data.db'), /somebody has begun: "rm -f/);
      await type('\\\r', /^> *$/m);
      assert.match(await refusal('ls data.db'), /somebody has begun/);
      await type("a.tmp; PS1='inner$ ' dash\r", /^inner\$/m);
      service.write('tab', 'rm -f \\\r');
      assert.match(await refusal('ls data.db'), /somebody has begun/);
      assert.ok(existsSync(join(home, 'data.db')));
    });

    test(`${where}: a line that somebody has begun stays, and no command of the system runs`, async (t) => {
      const { service, run, refusal, type, leave, screen } = await openShellTab(t, place);
      await run('cd /');
      await type('echo "mi  ne-é', /mi {2}ne-é/);
      leave();
      for (const command of ['echo one', 'echo two'])
        assert.match(await refusal(command), /somebody has begun: "echo "mi {2}ne-é"/);
      assert.match(service.getBegunLine('tab').keys, /mi {2}ne-é/);
      await type('-$((1))"\r', /^mi {2}ne-é-1$/m);
      await run('true');
      assert.doesNotMatch(screen(), /5747|ne-é-1\n(?:.*\n)*.*echo/);
    });

    // The rest takes long, and hangs on no version.
    if (isOtherVersion) continue;

    test(`${where}: a command waits for whoever is typing a line`, async (t) => {
      const { service, run, type, screen } = await openShellTab(t, place);
      await run('true');
      // On a busy machine the pause below may be longer than anybody's.
      const now = Date.now();
      t.mock.method(Date, 'now', () => now);
      await type('echo mi', /echo mi/);
      const result = run('echo agent; (exit 3)');
      await sleep(300);
      service.write('tab', 'ne-$((1))\r');
      assert.deepEqual(await result, ['agent', 3]);
      assert.match(screen(), /mine-1\n(.*\n)*agent/);
    });

    test(`${where}: a command never joins what the shell has put on the line by itself`, async (t) => {
      const { service, run, refusal, type, leave, home } = await openShellTab(t, place);
      await run(`touch data.db; ${RECALLING[place.shell === 'zsh' ? 'zsh' : 'bash']}`);
      await run('rm -f a.tmp b');
      await type('!!\r', /!!\n(.*\n)*.* rm -f a.tmp b *\n/);
      leave();
      assert.match(await refusal('ls data.db'), /somebody has begun: "rm -f a.tmp b/);
      service.write('tab', '\x03');
      await run('true');
      await type('\x06', /pick:/);
      await type('x', /rm -f picked/);
      leave();
      assert.match(await refusal('ls data.db'), /somebody has begun: "rm -f picked/);
      assert.ok(existsSync(join(home, 'data.db')));
    });

    test(`${where}: a nested shell leaves no task behind and lends it no result`, async (t) => {
      const { run, runWithLateJob, type } = await openShellTab(t, place);
      await run('true');
      assert.deepEqual(await run("PS1='inner$ ' dash"), ['', UNKNOWN]);
      assert.deepEqual(await run('echo a42; (exit 7)'), ['a42', UNKNOWN]);
      assert.deepEqual(await runWithLateJob(), ['out', UNKNOWN]);
      assert.deepEqual(await run(LONG_COMMAND), ['5000', UNKNOWN]);
      await type('exit\recho users-$((1))\r', /users-1/);
      assert.deepEqual(await run('echo back; (exit 5)'), ['back', 5]);
    });
  }

  test(`bash${isRemote ? ' over SSH' : ''}: start files that are read again never turn a failure into 0`, async (t) => {
    const { service, run, screen } = await openShellTab(t, {
      shell: 'bash',
      isRemote,
      startFiles: { '.bashrc': 'export PROMPT_COMMAND="history -a; $PROMPT_COMMAND"' },
    });
    assert.deepEqual(await run('source ~/.bashrc; false'), ['', 1]);
    assert.deepEqual(await run('(exit 3)'), ['', 3]);

    const wrapping = 'old=$PROMPT_COMMAND; draw() { true; eval "$old"; }; PROMPT_COMMAND=draw';
    assert.deepEqual(await run(`${wrapping}; false`), ['', 1]);
    assert.deepEqual(await run('(exit 5)'), ['', 5]);

    const hidden = `kept=$PROMPT_COMMAND; PROMPT_COMMAND='true; eval "$kept"'`;
    assert.deepEqual(await run(`${hidden}; false`), ['', 1]);
    for (const exitCode of [6, 7]) assert.deepEqual(await run(`(exit ${exitCode})`), ['', exitCode]);

    assert.deepEqual(await run("PROMPT_COMMAND='true'; (exit 9)"), ['', 9]);
    assert.deepEqual(await run('(exit 8)'), ['', 8]);

    await run('exec 2>log');
    assert.deepEqual(await run('echo out; (exit 4)'), ['out', 4]);
    await run('exec 2>&1');

    const replaced = run("PS1='other$ ' exec bash --norc");
    await until(() => /^other\$/m.test(screen()));
    service.interrupt('tab');
    assert.equal((await replaced)[1], UNKNOWN);
    assert.deepEqual(await run('echo free'), ['free', UNKNOWN]);
  });
}

for (const isRemote of [false, true]) {
  for (const [shell, commands] of Object.entries({
    bash: ['unset PROMPT_COMMAND', 'sleep 60 & exec bash', 'exec zsh'],
    zsh: ['precmd_functions=()', 'exec zsh', 'exec bash'],
  })) {
    test(`${shell}${isRemote ? ' over SSH' : ''}: a command that takes the reports away ends at the next prompt, and no earlier`, async (t) => {
      for (const command of commands) {
        const { service, run } = await openShellTab(t, { shell: shell as ShellPlace['shell'], isRemote });
        // What looks like a prompt stands there while the shell itself waits for an output.
        const prompting = "printf 'vm$ '; got=$(sleep 1.5; echo done); echo $got; (exit 4)";
        assert.deepEqual(await run(prompting), ['vm$ done', 4]);
        const options = { signal: AbortSignal.timeout(20_000) };
        const result = await service.runCommandAndWait('tab', `printf out; ${command}`, options);
        assert.equal(result.unseen, 'unreported', command);
        assert.match(result.stdoutDelta, command.includes('&') ? /^out\[1\] \d+$/ : /^out$/, command);
        assert.deepEqual(await run('echo next; (exit 3)'), ['next', UNKNOWN], command);
        service.kill('tab');
      }
    });
  }
}

for (const [name, startFile] of [
  // As with plugins on a busy host: the shell reads its keys much later than they are typed.
  [
    'a slow line editor',
    'zmodload zsh/zselect; slow() { zle .self-insert; zselect -t 2 }; zle -N self-insert slow',
  ],
  ['no mark for a missing line end', 'unsetopt prompt_sp'],
  ['questions about commands', 'setopt correct correct_all'],
  ['a line editor in command mode', 'bindkey -v; zle-line-init() { zle -K vicmd }; zle -N zle-line-init'],
] as const) {
  for (const isRemote of [false, true]) {
    test(`zsh${isRemote ? ' over SSH' : ''} with ${name} answers each command with its own result`, async (t) => {
      const { run } = await openShellTab(t, { shell: 'zsh', isRemote, startFiles: { '.zshrc': startFile } });
      for (const [command, output, exitCode] of [
        ['(exit 7)', '', 7],
        ['true', '', 0],
        [`printf '{"ok":true}'`, '{"ok":true}', 0],
        ['mkdir b; touch b/1 b/2; rm -rf b/*; ls b', '', 0],
        ['sl 2>/dev/null', '', 127],
        ['echo a', 'a', 0],
      ] as const)
        assert.deepEqual(await run(command), [output, exitCode], command);
    });
  }
}

for (const isRemote of [false, true]) {
  for (const shell of ['fish', 'fish4']) {
    const where = `${shell}${isRemote ? ' over SSH' : ''}`;
    test(`${where} answers each command with its own result, and tells its directory`, {
      skip: lacks(shell),
    }, async (t) => {
      const slow = 'function fish_prompt; sleep 0.3; echo "fish> "; end; abbr -a true "echo no"';
      const startFiles = { '.config/fish/config.fish': slow };
      const { service, home, run } = await openShellTab(t, { shell, isRemote, startFiles });
      for (const [command, output, exitCode] of [
        ['echo first', 'first', 0],
        ['true', '', 0],
        ['printf out; false', 'out', 1],
        ['sh -c "exit 7"', '', 7],
        ['echo one\necho \'two \\\\ ~\'\nsh -c "exit 3"', 'one\ntwo \\ ~', 3],
        ['for i in (seq 3)\n\techo $i\nend', '1\n2\n3', 0],
        ['mkdir -p "a b/é"; cd "a b/é"', '', 0],
      ] as const)
        assert.deepEqual(await run(command), [output, exitCode], command);
      assert.equal(service.getCwd('tab'), join(home, 'a b/é'));
      await service.writeFile('tab', 'deploy.sh', 'text');
      assert.ok(existsSync(join(home, 'a b/é/deploy.sh')));
    });
  }
}

for (const shell of ['fish', 'fish4']) {
  test(`a command that ${shell} cannot read is answered with its complaint`, {
    skip: lacks(shell),
  }, async (t) => {
    const prompts = 'function fish_prompt; echo "vm> "; end; function fish_right_prompt; date +%T; end';
    const { run } = await openShellTab(t, { shell, startFiles: { '.config/fish/config.fish': prompts } });
    for (const [command, answer] of [
      ["cat <<'END'\n\tone\nEND", /^fish: Expected a string/],
      ["echo 'open", /^fish: Unexpected end of string/],
      ['for i in 1 2; do echo $i; done', /^fish: Missing end/],
    ] as const) {
      const [output, exitCode] = await run(command);
      assert.match(String(output), answer);
      assert.equal(exitCode, 123);
      assert.deepEqual(await run('echo next'), ['next', 0]);
    }
  });
}

test('a command that fish cannot read leaves its line also after an interrupt', async (t) => {
  const startFiles = { '.config/fish/config.fish': 'function fish_prompt; echo "[vm]# "; end' };
  const { service, run } = await openShellTab(t, { shell: 'fish', startFiles });
  const signal = AbortSignal.timeout(1500);
  await service.runCommandAndWait('tab', 'sleep 600', { signal });
  assert.match(String((await run('(exit 4)'))[0]), /^fish: /);
  assert.equal((await run('echo next'))[0], 'next');
});

test('fish prompts again after a command that it cannot read and that fills the screen, and after Ctrl-C', async (t) => {
  const { run, service } = await openShellTab(t, { shell: 'fish' });
  const lines = Array.from({ length: 60 }, (_, line) => `line ${line}`);
  assert.match(String((await run(['cat <<END', ...lines, 'END'].join('\n')))[0]), /^fish: /);
  assert.deepEqual(await run('echo next'), ['next', 0]);
  // Its prompt is being drawn.
  service.write('tab', '\x03');
  assert.deepEqual(await run('echo last'), ['last', 0]);
});

test('a command that Ctrl-C takes from a fish that is still drawing its prompt keeps the tab busy no longer', async (t) => {
  const prompt = 'function fish_prompt; while test -e slow; sleep 0.05; end; echo "> "; end';
  const { home, run, service } = await openShellTab(t, {
    shell: 'fish',
    startFiles: { '.config/fish/config.fish': prompt },
  });
  await run('touch slow');
  const command = run('echo agent');
  await sleep(500);
  service.write('tab', '\x03');
  assert.match(String(await command), /^(\^C|agent),/);
  rmSync(join(home, 'slow'));
  assert.deepEqual(await run('echo next'), ['next', 0]);
});

for (const shell of ['fish', 'fish4']) {
  test(`${shell} keeps a line that somebody has begun while a command runs`, {
    skip: lacks(shell),
  }, async (t) => {
    const { home, run, refusal, type, leave } = await openShellTab(t, { shell });
    // fish suggests it for what is begun next.
    await run('echo mint');
    await run('clear');
    await type('echo mi', /echo mi(nt)?$/m);
    leave();
    assert.match(await refusal('echo agent'), /somebody has begun: "echo mi/);
    await type('ne\r', /^mine$/m);

    await run('touch keep; clear');
    const command = run('echo begun; while not test -e go; sleep 0.05; end; rm go');
    await type('', /^begun$/m);
    await type('echo rm ', /^echo rm *$/m);
    writeFileSync(join(home, 'go'), '');
    await command;
    await type('', /[#>] echo rm/m);
    const next = run('ls keep');
    await type('keep\r', /[#>] echo rm keep *\nrm keep$/m);
    assert.deepEqual(await next, ['keep', 0]);
  });
}

test('a command behind several lines that were typed ahead in fish has its own result', async (t) => {
  const { run, type } = await openShellTab(t, { shell: 'fish' });
  await run('true');
  await type('echo begun; sleep 1\r', /^begun$/m);
  await type('true\r'.repeat(8), /true\n/);
  assert.deepEqual(await run('echo own; false'), ['own', 1]);
});

test('fish with the keys of vi keeps a begun line, and so does one without hooks', async (t) => {
  const startFiles = { '.config/fish/config.fish': 'fish_vi_key_bindings' };
  const { refusal, run, type, leave } = await openShellTab(t, { shell: 'fish', startFiles });
  await run('cd');
  await type('echo mine\x1b[D\x1b[D', /echo mine$/m);
  leave();
  assert.match(await refusal('echo agent'), /somebody has begun: "echo mi/);
  await type('\r', /^mine$/m);
  await type('fish --no-config\r', /no-config *\n(.*\n)*.*[#>] *$/m);
  await type('echo other', /[#>] echo other *$/m);
  leave();
  assert.match(await refusal('echo agent'), /somebody has begun: "echo other"/);
  await type('\r', /^other$/m);
});

test('shells that mark their prompts tell how commands end, also where one runs in another', async (t) => {
  const marks = `PROMPT_COMMAND='printf "\\033]133;D;%s\\a\\033]133;A\\a" $?' PS0='\\e]133;C\\a' PS1='in$ '`;
  for (const [place, start] of [
    [{ shell: 'dash' }, 'fish4'],
    [{ shell: 'dash' }, 'ENV= bash --rcfile marks'],
  ] as const) {
    if (lacks(start.split(' ')[0]!)) continue;
    const { run } = await openShellTab(t, { ...place, startFiles: { marks } });
    await run(start);
    assert.deepEqual(await run('echo out'), ['out', 0]);
    assert.deepEqual(await run('printf out; false'), ['out', 1]);
    assert.deepEqual(await run('sh -c "exit 7"'), ['', 7]);
  }
});

for (const shell of ['bash --norc', 'zsh -f']) {
  test(`a line left in the command mode of vi in ${shell} is neither sent off nor joined`, async (t) => {
    const { run, refusal, type, home } = await openShellTab(t, { shell: 'bash' });
    await run('touch data.db');
    await run(`${shell} -o vi`);
    await type('rm data.db\x1b', /rm data\.db/);
    assert.match(await refusal('ls data.db'), /somebody has begun: "rm data\.db"/);
    assert.ok(existsSync(join(home, 'data.db')));
  });
}

test('keys that leave a program are no begun line of the shell within the shell', async (t) => {
  const { run, type } = await openShellTab(t, { shell: 'dash' });
  await run("PS1='$ '");
  await type('bash --norc\r', /bash-.*[$#] $/m);
  await run("PS1='inner$ '; show() { printf '\\e[?1049h'; read -rsn 2 keys; printf '%s\\e[?1049l' $keys; }");
  for (const [program, started, keys, left] of [
    ["sh -c 'echo begun; exec sleep 60'", /^begun$/m, 'ahead\x1a', /Stopped.*\ninner\$ $/m],
    ['show', /^\s*$/, 'ZZ', /show\ninner\$ $/m],
    ["PS1='deeper$ ' sh", /^deeper\$ $/m, '\x04', /^deeper\$ \n?inner\$ $/m],
  ] as const) {
    await type(`${program}\r`, started);
    await type(keys, left);
    assert.deepEqual(await run('echo free'), ['free', -1], program);
  }
});

test('an interrupt that comes while a command starts ends it, and leaves nothing to the next one', async (t) => {
  const { service, run } = await openShellTab(t, { shell: 'bash' });
  await run('true');
  for (const delayMs of [0, 1, 2, 5, 10, 20]) {
    const signal = AbortSignal.timeout(delayMs);
    assert.equal((await service.runCommandAndWait('tab', 'sleep 600', { signal })).exitCode, -2);
    assert.deepEqual(await run('echo next; (exit 4)'), ['next', 4]);
  }
});

test('Ctrl-C while the shell still reads a command ends that, and leaves nothing to the next one', async (t) => {
  const { service, run } = await openShellTab(t, { shell: 'bash' });
  await run('true');
  for (const delayMs of [1, 2, 5, 10]) {
    const command = run(`: ${'x'.repeat(10_000)}; sleep 5`);
    await sleep(delayMs);
    service.interrupt('tab');
    await command;
    assert.deepEqual(await run('echo next; (exit 4)'), ['next', 4]);
  }
});

test('on a server that gives no terminal every command has its own result, also behind one that goes on', async (t) => {
  const place: ShellPlace = { shell: 'bash', isRemote: true, config: ['PermitTTY no'] };
  const { service, run } = await openShellTab(t, place);
  assert.deepEqual(await run('echo out; ls /nope 2>&1 >/dev/null | wc -l; (exit 7)'), ['out\n1', 7]);
  assert.deepEqual(await run('cat; cd /'), ['', 0]);
  const signal = AbortSignal.timeout(100);
  await service.runCommandAndWait('tab', 'sleep 0.5; echo late', { signal });
  assert.deepEqual(await run('pwd'), ['/', 0]);
});

test('a tab says at once that fish runs nothing on a server that gives no terminal', async (t) => {
  const startFiles = { '.config/fish/config.fish': 'echo welcome' };
  const place: ShellPlace = { shell: 'fish', isRemote: true, startFiles, config: ['PermitTTY no'] };
  const { refusal, screen } = await openShellTab(t, place);
  assert.match(screen(), /without one fish runs nothing/);
  assert.match(await refusal('ls'), /gives this tab no terminal/);
});

test('start files that a profile has read are not read again', async (t) => {
  const startFiles = { '.bash_profile': 'if true; then . ~/.bashrc; fi', '.bashrc': 'reads+=x' };
  const { run } = await openShellTab(t, { shell: 'bash', startFiles });
  assert.deepEqual(await run('echo $reads; trap'), ['x', 0]);
});

test('a prompt without a blank at its end is taken for a recalled command only once', async (t) => {
  const { run } = await openShellTab(t, { shell: 'bash', startFiles: { '.bashrc': "PS1='[here]'" } });
  assert.deepEqual(await run('(exit 3)'), ['', 3]);
  assert.deepEqual(await run('echo $?'), ['3', 0]);
});

test('over SSH a killed shell gives no command the code 0, and errexit ends no zsh', async (t) => {
  const { run } = await openShellTab(t, {
    shell: 'zsh',
    isRemote: true,
    startFiles: { '.zshrc': 'setopt errexit' },
  });
  assert.deepEqual(await run('test -f /nope && echo y'), ['', 1]);
  assert.equal((await run('kill -9 $$'))[1], 137);
});

for (const shell of ['bash', 'ash', 'dash', 'tcsh', 'fish'] as const) {
  test(`${shell} takes none of what the terminal has answered to a program that left it unread for a command`, async (t) => {
    const { run } = await openShellTab(t, { shell });
    await run(String.raw`printf '\033[c\033[6n'`);
    for (const word of ['second', 'third']) assert.equal((await run(`echo ${word}`))[0], word);
  });
}

test('a program that asks its terminal again and again is not taken for somebody who types', async (t) => {
  const { refusal, type } = await openShellTab(t, { shell: 'bash' });
  await type("echo asks; while :; do printf '\\033[6n'; read -rsdR; done\r", /^asks$/m);
  assert.match(await refusal('ls'), /runs a program, which does not ask for a command/);
});

test('an answer that a client gives as well reaches no program a second time', async (t) => {
  const { service, run, screen } = await openShellTab(t, { shell: 'bash' });
  const command = run(
    String.raw`printf '\033[c'; read -rsd c; echo first; read -rsd c -t 1; echo "[$REPLY]"`,
  );
  await until(() => /^first$/m.test(screen()));
  service.write('tab', '\x1b[?1;2c');
  assert.deepEqual(await command, ['first\n[]', 0]);
});

test('what busybox ash shows twice of a long command, since it is slow between two lines, is no output', async (t) => {
  const { run } = await openShellTab(t, { shell: 'ash' });
  await run("PS2='$(sleep 0.02)> '");
  assert.deepEqual(await run(LONG_COMMAND), ['5000', UNKNOWN]);
  assert.deepEqual(await run("cat <<'END'\n> one\ntwo\nEND"), ['> one\ntwo', UNKNOWN]);
});

for (const isRemote of [false, true]) {
  test(`busybox ash${isRemote ? ' over SSH' : ''} is ready at once, and says that it does not know how commands end`, async (t) => {
    const tab = await openShellTab(t, { shell: 'ash', isRemote });
    const { service, run, runWithLateJob, refusal, type, screen } = tab;
    assert.doesNotMatch(screen(), /Initialization/);
    assert.deepEqual(await run("echo 'a\tb' | tr '\\t' -; false"), ['a-b', UNKNOWN]);
    assert.deepEqual(await run('echo größer → 日本'), ['größer → 日本', UNKNOWN]);
    assert.deepEqual(await run(LONG_COMMAND), ['5000', UNKNOWN]);
    // The banner of the first local tab comes between the prompt and the next command.
    if (!isRemote) await until(() => screen().includes('_____'));
    assert.deepEqual(await run('cd /\npwd'), ['/', UNKNOWN]);
    for (let round = 0; round < 2; round++)
      assert.deepEqual(await run(`printf '{"ok":true}'`), ['{"ok":true}', UNKNOWN]);
    assert.deepEqual(await run("cd /usr/share && printf 'a\\n1.2.3'"), ['a\n1.2.3', UNKNOWN]);
    assert.deepEqual(await run("printf 'cost 5$ '; sleep 1; printf %0200d 7"), [
      `cost 5$ ${'7'.padStart(200, '0')}`,
      UNKNOWN,
    ]);
    assert.deepEqual(await runWithLateJob(), ['out', UNKNOWN]);
    assert.deepEqual(await run('printf out'), ['out', UNKNOWN]);
    await type('echo half |\r', /\|\n> *$/m);
    assert.match(await refusal('cat'), /somebody has begun/);
    service.interrupt('tab');
    await type("PS1='inner$ ' dash\r", /^inner\$/m);
    service.write('tab', 'exit\r');
    assert.deepEqual(await run('echo back'), ['back', UNKNOWN]);
  });
}

for (const isRemote of [false, true]) {
  for (const shell of ['bash', 'zsh'] as const) {
    test(`${shell}${isRemote ? ' over SSH' : ''}: a tab whose shell has another one take its place holds work only while that does`, async (t) => {
      const { service, type } = await openShellTab(t, { shell, isRemote });
      const holdsWork = (expected: boolean) =>
        until(async () => {
          const command = await service.describeRunningCommand('tab');
          return (await service.holdsWork('tab')) === expected && (command !== undefined) === expected;
        });
      await type(`PS1='other$ ' exec ${shell} ${shell === 'bash' ? '--norc' : '-f'}\r`, /^other\$ /m);
      await holdsWork(false);
      // A shell that has yet to start a program may miss the interrupt.
      await type("sh -c 'echo begun; exec sleep 888'\r", /^begun$/m);
      await holdsWork(true);
      service.write('tab', '\x03');
      await holdsWork(false);
      await type('exec sh -c \'printf "vm$ "; exec cat\'\r', /^vm\$ /m);
      await holdsWork(true);
    });
  }
}

for (const shell of ['ash', 'fish'] as const) {
  test(`what runs in ${shell}, which reports nothing, is known by name`, async (t) => {
    const { service } = await openShellTab(t, { shell });
    const isRunning = (command?: string) =>
      until(async () => (await service.describeRunningCommand('tab')) === command);
    await isRunning();
    service.write('tab', 'sleep 888\r');
    await isRunning('sleep 888');
    service.write('tab', '\x03');
    await isRunning();
  });
}

test('a login into tmux is left alone, and only an output that it shows as a whole is called complete', async (t) => {
  const socket = join(temporaryDirectory(t), 'socket');
  const tmux = (...args: string[]) =>
    execFileSync('tmux', ['-S', socket, '-f', '/dev/null', ...args], { encoding: 'utf8' });
  tmux('new', '-d', '-s', 'm', "head -1; PS1='pane$ ' exec dash");
  const pid = Number(tmux('display', '-p', '#{pid}'));
  t.after(() => process.kill(pid));
  const { service, type } = await openShellTab(t, {
    shell: 'bash',
    isRemote: true,
    startFiles: { '.bash_profile': `exec tmux -S ${socket} attach` },
  });
  await type('first line\r', /first line\s+first line\s+pane\$/);
  for (const [command, output, status] of [
    ['seq 100', /\b100\b/, 'partial'],
    ['seq 5; echo fi""ve', /^1\n2\n3\n4\n5\nfive$/, 'complete'],
  ] as const) {
    const { stdoutDelta, exitCode, captureStatus } = await service.runCommandAndWait('tab', command);
    assert.match(stdoutDelta, output);
    assert.deepEqual([exitCode, captureStatus], [UNKNOWN, status]);
  }
});

test('no file is written by a relative path where the shell does not tell its directory', async (t) => {
  const { service, home, run } = await openShellTab(t, { shell: 'dash' });
  await run('mkdir app; cd app');
  await assert.rejects(service.writeFile('tab', 'deploy.sh', 'text'), /does not tell in which directory/);
  await service.writeFile('tab', '~/app/deploy.sh', 'text');
  assert.ok(existsSync(join(home, 'app/deploy.sh')));
});

test('an SQL client that waits for the rest of a statement says so, and takes it', async (t) => {
  const { run, refusal, type } = await openShellTab(t, { shell: 'bash' });
  await run('true');
  await type('sqlite3\r', /^sqlite> $/m);
  assert.deepEqual(await run('select 1;'), ['1', UNKNOWN]);
  assert.match(String((await run('select 2'))[0]), /^Error: The client waits for the rest/);
  assert.deepEqual(await run(';'), ['2', UNKNOWN]);
  await type("select 'three\r", /^['\s] +\.\.\.> $/m);
  assert.match(await refusal('select 4;'), /somebody has begun/);
  await type("';\r", /^three$/m);
  assert.deepEqual(await run('select 5;'), ['5', UNKNOWN]);
});

test('a zsh within the shell that shortens its prompt once it has the line answers with the whole output', async (t) => {
  const long = "PS1=$'long\\nprompt\\n> '";
  const startFiles = {
    '.zshrc': `zle-line-init() { ${long}; zle reset-prompt }; zle-line-finish() { PS1='> '; zle reset-prompt }
zle -N zle-line-init; zle -N zle-line-finish; ${long}`,
  };
  const { run, type } = await openShellTab(t, { shell: 'bash', startFiles });
  await run('true');
  await type('zsh\r', /^prompt\n> $/m);
  for (const [command, output] of [
    ['seq 5', '1\n2\n3\n4\n5'],
    ['true', ''],
    ['echo one\necho two', 'one\ntwo'],
    ['clear; printf three', 'three'],
  ] as const)
    assert.deepEqual(await run(command), [output, UNKNOWN], command);
});

test('an old bash takes no marked pastes that a program has left on', {
  skip: lacks('bash-4.2'),
}, async (t) => {
  const { service, run, type } = await openShellTab(t, { shell: 'bash-4.2' });
  assert.deepEqual(await run(String.raw`printf '\033[?2004hout'; (exit 3)`), ['out', 3]);
  await type('echo typed\r', /^typed$/m);
  assert.doesNotMatch(JSON.stringify(await service.getScreen('tab')), /\?2004;/);
  assert.deepEqual(await run('echo next'), ['next', 0]);
});
