import assert from 'node:assert/strict';
import { test } from 'node:test';
import { translateCmdToPowerShell } from './translateCmdToPowerShell.ts';
import { followDirectoryChange, readDirectoryChange } from './windowsDirectories.ts';

test('a directory change is followed as far as its text tells, else the host is asked', async () => {
  const start = 'C:\\Users\\admin';
  const ask = 'what the host says';
  const cases: [command: string, from: string | undefined, to: string | undefined][] = [
    ['cd temp', start, 'C:\\Users\\admin\\temp'],
    ['CD "my docs"', start, 'C:\\Users\\admin\\my docs'],
    ['cd ..', start, 'C:\\Users'],
    ['cd..', start, 'C:\\Users'],
    ['cd ..\\..\\..', start, 'C:\\'],
    ['cd \\', start, 'C:\\'],
    ['cd \\Windows', start, 'C:\\Windows'],
    ['cd /d D:\\work', start, 'D:\\work'],
    ['chdir D:', start, 'D:\\'],
    ['cd C:/x/y/', undefined, 'C:\\x\\y'],
    ['cd docs', undefined, ask],
    ['cd D:docs', start, ask],
    ['cd %TEMP%', start, ask],
    ['cd $env:TEMP', start, ask],
    ['cd ~', start, ask],
    ["Set-Location -Path 'D:\\work'", start, ask],
    ['cd "C:\\R&D"', start, ask],
    ['cd a & dir', start, start],
    ['cd a; dir', undefined, undefined],
  ];
  for (const [command, from, to] of cases) {
    const change = readDirectoryChange(command);
    assert.ok(change, command);
    assert.equal(await followDirectoryChange(from, change, async () => ask), to, command);
  }
  for (const command of ['cd', 'cd /d', 'cdrom x', 'echo cd x']) {
    assert.equal(readDirectoryChange(command), undefined, command);
  }
});

test('habits of cmd are understood in PowerShell, at the start of a line only', () => {
  const cases: [command: string, script: string, directory?: string][] = [
    ['cd /d D:\\work', 'Set-Location -LiteralPath D:\\work'],
    [' CD ..', 'Set-Location -LiteralPath ..'],
    [' dir ', 'Get-ChildItem'],
    ['dir /s', 'dir /s'],
    ['type a.txt', 'Get-Content a.txt'],
    ['cls', 'Clear-Host'],
    ['echo cd x', 'Write-Output cd x'],
    ['Get-Date', "Set-Location -LiteralPath 'D:\\it''s'; Get-Date", "D:\\it's"],
  ];
  for (const [command, script, directory] of cases) {
    assert.equal(translateCmdToPowerShell(command, directory), script);
  }
});
