import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { findProgram, lacks } from '@tovrel/testing/lacks.ts';
import { openShellTab, until } from '@tovrel/testing/openShellTab.ts';

const NOT_THERE = /^Get-Item: Cannot find path '.*nothere' because it does not exist\.$/;

/** What is typed, what of it and behind it is the output, and the exit code. */
const COMMANDS: [command: string, output: string | RegExp, exitCode: number][] = [
  ['"one"\n"two"\n"three"', 'one\ntwo\nthree', 0],
  ['foreach ($i in 1..2) {\n\t"$i`t$i"\n}', '1       1\n2       2', 0],
  ['"a"\n""\n""\n"b"', 'a\n\n\nb', 0],
  ["'Write-Output ä'; Write-Output ä", 'Write-Output ä\nä', 0],
  [`"${'long '.repeat(60)}end"`, `${'long '.repeat(60)}end`, 0],
  ['$x = 1', '', 0],
  ['sh -c "exit 3"', '', 3],
  ['Get-Item nothere', NOT_THERE, 1],
  ['"no end', /The string is missing the terminator/, 1],
  ['1..30', Array.from({ length: 30 }, (_, index) => index + 1).join('\n'), 0],
  // The same once more where the screen scrolls.
  ['"one"\n"two"\n"three"', 'one\ntwo\nthree', 0],
  [`"${'long '.repeat(60)}end"`, `${'long '.repeat(60)}end`, 0],
];

const PLACES = [
  { title: 'this machine', shell: 'pwsh' },
  { title: 'a Unix host', shell: 'pwsh', isRemote: true },
  { title: 'Windows 10', shell: 'windows-powershell', isRemote: true },
  { title: 'Windows 11', shell: 'windows-cmd', isRemote: true, config: ['SetEnv CONSOLE=11'] },
];

/** It takes the line editor anew, and its prompt has lines, errors and an exit code of its own. */
const PROFILE = `Import-Module PSReadLine -Force
Set-PSReadLineOption -EditMode Vi -PredictionSource History
function prompt {
  $ok = $?
  try { throw 'away' } catch {}
  sh -c 'exit 7'
  Write-Host "\`n~/src [$ok]"
  "on main\`n$ "
}`;

for (const { title, ...place } of PLACES) {
  test(`in PowerShell on ${title} each command has its own output and exit code`, {
    skip: lacks(place.shell),
  }, async (t) => {
    const { run, type, screen } = await openShellTab(t, place);
    await until(() => /^PS .*> *$/m.test(screen()));
    await type('"letter"', /^PS [^>]*> "letter" *$/m);
    await type('\r', /^letter$/m);
    for (const [command, output, exitCode] of COMMANDS) {
      const [shown, code] = await run(command);
      if (typeof output === 'string') assert.equal(shown, output, command);
      else assert.match(String(shown), output, command);
      assert.equal(code, exitCode, command);
    }
  });

  test(`in PowerShell on ${title} a command takes no part of what somebody does there`, {
    skip: lacks(place.shell),
  }, async (t) => {
    const { service, run, refusal, type, leave, screen } = await openShellTab(t, place);
    await until(() => /^PS .*> *$/m.test(screen()));
    // Behind the path of a test's home a line would go on in the next row.
    assert.deepEqual(await run('cd /'), ['', 0]);
    await type('Write-Output victim-d\x1b[D', /victim-d *$/m);
    leave();
    assert.match(await refusal('"agent"'), /somebody has begun: "Write-Output victim-/);
    await type('save\r', /^victim-saved$/m);

    await type('foreach ($i in 1..2) {\r', /^>> *$/m);
    await type('"in $i"', /^>> "in \$i" *$/m);
    leave();
    assert.match(await refusal('"one"\n"two"'), /somebody has begun/);
    await type('}\r', /^in 1 *\nin 2 *$/m);

    await type('Read-Host "Delete all? (y/n)"\r', /^Delete all\? \(y\/n\): *$/m);
    assert.match(await refusal('"answer"'), /would take this one as its own input/);
    await type('n\r', /^n\s+PS /m);

    await type('sh -c "sleep 2; exit 5"\r', /exit 5"\s*$/m);
    assert.deepEqual(await run('"after"'), ['after', 0]);

    const isReady = () => service.getDisplayTerminals()[0].runtimeState === 'ready';
    const logsInAgain = async () => {
      await until(() => !isReady());
      await until(isReady);
      assert.deepEqual(await run('"one"\n"two"'), ['one\ntwo', 0]);
    };
    // The stand-in for cmd.exe does not outlive a Ctrl-C.
    if (place.shell === 'windows-cmd') {
      service.write('tab', 'exit\r');
      return logsInAgain();
    }
    const sleeping = run('Start-Sleep 60');
    await until(() => /Start-Sleep 60\s*$/.test(screen()));
    service.write('tab', '\x03');
    assert.deepEqual(await sleeping, ['', 1]);
    const [output, exitCode] = await run('Get-Item nothere');
    assert.match(String(output), NOT_THERE);
    assert.equal(exitCode, 1);
    assert.deepEqual(await run('"good"'), ['good', 0]);

    if (place.shell !== 'windows-powershell') return;
    assert.deepEqual(await run('exit 3'), ['', 3]);
    await logsInAgain();
  });

  test(`in PowerShell on ${title} a profile that is loaded later changes neither outputs nor exit codes`, {
    skip: lacks(place.shell),
  }, async (t) => {
    const { run, refusal, type, leave, screen } = await openShellTab(t, {
      ...place,
      startFiles: { 'profile.ps1': PROFILE },
    });
    await until(() => /^PS .*> *$/m.test(screen()));
    assert.deepEqual(await run('. ~/profile.ps1'), ['', 0]);
    assert.deepEqual(await run('sh -c "exit 3"'), ['', 3]);
    await until(() => /~\/src \[False\]\s+on main\s+\$\s*$/.test(screen()));
    assert.deepEqual(await run('Get-Item nothere -ErrorAction Ignore'), ['', 1]);
    assert.deepEqual(await run('"one"\n"two"'), ['one\ntwo', 0]);
    await type('"begun"\x1b', /"begun"\s*$/);
    leave();
    assert.match(await refusal('"agent"'), /somebody has begun/);
  });
}

test('in PowerShell on Unix each Enter that is typed while a program runs ends its line', {
  skip: lacks('pwsh'),
}, async (t) => {
  const { home, run, type, screen } = await openShellTab(t, { shell: 'pwsh' });
  await until(() => /^PS .*> *$/m.test(screen()));
  await run('cd /');
  const enters = { Emacs: '\r', Windows: '\r', Vi: '\x1b\r' };
  for (const [mode, enter] of Object.entries(enters)) {
    await run(`Set-PSReadLineOption -EditMode ${mode}`);
    const running = run(`sh -c "echo ${mode}; until rm ~/go 2>/dev/null; do sleep 0.05; done"`);
    await until(() => screen().trimEnd().endsWith(`\n${mode}`));
    await type(`"${mode}" + 1${enter}"${mode}" + 2\r`, new RegExp(`^"${mode}" \\+ 2`, 'm'));
    writeFileSync(join(home, 'go'), '');
    await running;
    await until(() => new RegExp(`^${mode}1 *\\n[^]*^${mode}2 *\\n`, 'm').test(screen()));
  }
  await run('Set-PSReadLineKeyHandler Ctrl+Enter AddLine');
  await type('"own"', /> "own" *$/m);
  await type('\n', /> "own" *\n>> *$/);
});

test('what is typed into a shell of the other kind is judged by the rules of both', {
  skip: lacks('pwsh'),
}, async (t) => {
  const { service, type } = await openShellTab(t, { shell: 'bash', startFiles: { '.bashrc': "PS1='vm$ '" } });
  await type('', /^vm\$ *$/m);
  const systems = (lines?: string) => service.getLineSystems('tab', lines);
  assert.deepEqual(
    [systems(), systems('pwsh -c ls'), systems('pwsh\nls')],
    [['unix'], ['unix'], ['unix', 'windows']],
  );
  await type(`${findProgram('pwsh')} -NoLogo -NoProfile\r`, /^PS .*> *$/m);
  assert.deepEqual(systems(), ['unix', 'windows']);
  await type('exit\r', /exit\s+vm\$/);
  assert.deepEqual(systems(), ['unix']);
});
