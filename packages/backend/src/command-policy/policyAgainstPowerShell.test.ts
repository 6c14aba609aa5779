import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { judgeLine } from './judgeLine.ts';

/** PowerShell finds `Stop-Service` in each of these. */
const SMUGGLING = [
  'Get-Service\u0085\u2028;\u00a0Stop-Service\u3000x',
  'Get-Service &throw Stop-Service x',
  'Get-Service x &&. Stop-Service x',
  'if ($a) { 1 } Stop-Service x',
  '$a = $b = Stop-Service x',
  '@{ a = 1; b = Stop-Service x }',
  'foreach ($a in Stop-Service x) { $a }',
  'switch (1) { default { Stop-Service x } }',
  'Write-Host "a $("b $(Stop-Service x)")"',
  "Write-Host 'it''s'; Stop-Service 'x'",
  'Write-Host \u201ca"; Stop-Service x',
  'Write-Host `"; Stop-Service x; Write-Host `"',
  'Write-Host a#; Stop-Service x',
  'Write-Host "a"#\u2028"\nStop-Service x #"',
  "@'\n'; a '@\n'@; Stop-Service x",
  '@"\n$(Stop-Service x)\n"@',
  'Get-Service <# ; #> | Stop-Service',
  'Get-Service `\n-Name x; Stop-Service x',
  'Get-Service -Name`; Stop-Service x',
  'Get-Service a*>#;Stop-Service x',
  'Get-Service -Name-f>`|Stop-Service x',
  'Get-Service 2>&1+=#;Stop-Service x',
  'Get-Service --%;"\u201e|Stop-Service x',
  'Get-Service a,--% ! ;Stop-Service x',
  'Get-Service { 1 }<#\u2018;#>|Stop-Service x',
  '& "Stop-Service" x',
  'Stop-"Service" x',
  'Get-Service (Stop-Service x).Name[0]',
  '$a[(Stop-Service x)]',
];

/** These run nothing but `Get-Service` and `Write-Host`. */
const ORDINARY = [
  'Get-Service | Write-Host -Separator {$_.Status -eq "Stop-Service x"}',
  "Get-Service 'a;b' -Name \"it's; Stop-Service x\" 2>&1 # Stop-Service x",
  "@'\nStop-Service x\n'@ | Write-Host",
  '$n = (Get-Service a*).Count; while ($n -gt 0) { Write-Host "$n left"; $n-- }',
  'if (!(Get-Service x)) { Write-Host none } elseif ($a[0].b) { exit 1 } else { return }',
  'function Show([string]$Name = "x") { Write-Host @{ a = 1; b = $Name } }',
  'try { Get-Service x } catch [System.Exception] { Write-Host $_ } finally { [int]$a = 1.5kb }',
  'Get-Service --% ; Stop-Service x',
];

const FIND_COMMANDS = `
$lines = [Console]::In.ReadToEnd() | ConvertFrom-Json
$language = 'System.Management.Automation.Language'
ConvertTo-Json @(foreach ($line in $lines) {
  $errors = $null
  $tree = ("$language.Parser" -as [type])::ParseInput($line, [ref]$null, [ref]$errors)
  $commands = $tree.FindAll({ $args[0] -is ("$language.CommandAst" -as [type]) }, $true)
  "$($errors.Count) $($commands | ForEach-Object { $_.GetCommandName() } | Sort-Object -Unique)"
})`;

test('PowerShell finds no other command in a line than the policy', { skip: lacks('pwsh') }, () => {
  const lines = [...SMUGGLING, ...ORDINARY];
  const found: string[] = JSON.parse(
    execFileSync('pwsh', ['-NoProfile', '-Command', FIND_COMMANDS], {
      input: JSON.stringify(lines),
      encoding: 'utf8',
    }),
  );
  const rules = { asklist: [], nameCoversArguments: false, os: 'windows' as const };
  for (const [index, line] of lines.entries()) {
    const isOrdinary = index >= SMUGGLING.length;
    assert.match(found[index]!, isOrdinary ? /^0 (Get-Service|Write-Host| )*$/ : /^0 .*Stop-Service/, line);
    const allowlist = ['Get-Service *', 'Write-Host *'];
    const denylist = ['Stop-Service *'];
    const decisions = [
      judgeLine(line, { ...rules, allowlist, denylist: [], fallback: 'deny' }),
      judgeLine(line, { ...rules, allowlist: [], denylist, fallback: 'allow' }),
    ];
    assert.equal(decisions.includes('allow'), isOrdinary, JSON.stringify(line));
    if (isOrdinary) assert.deepEqual(decisions, ['allow', 'allow'], JSON.stringify(line));
  }
});

test('a long line that never ends what it begins is judged at once', () => {
  const lists = { allowlist: [], denylist: ['wipe *'], asklist: [] };
  const started = performance.now();
  judgeLine('a <# '.repeat(200_000), {
    ...lists,
    nameCoversArguments: false,
    os: 'windows',
    fallback: 'allow',
  });
  // Looking for each end anew took a minute.
  assert.ok(performance.now() - started < 5000);
});
