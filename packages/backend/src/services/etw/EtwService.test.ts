/*
 * Checks the way from a planned trace to its commands, and from PowerShell output back to events
 * and counters. Commands are compared as text and outputs are given as literals, so nothing runs
 * on a Windows machine.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EtwService } from './EtwService.ts';
import {
  buildCounterQuery,
  buildStartCommands,
  buildStopCommands,
  buildWinEventQuery,
} from './etwCommands.ts';
import { extractFields, parseCounterJson, parseWinEventJson, topCounters } from './etwOutput.ts';

test('a session gives one trace a provider, and nothing of its input can leave the quotes', () => {
  const etw = new EtwService();
  const session = etw.createSession('my "trace"!', ['network', 'dns']);
  // The name loses its space, quotes and exclamation mark; index 1 is the second provider, `dns`.
  assert.equal(
    buildStartCommands(session)[1],
    String.raw`logman create trace "mytrace-dns" -p "Microsoft-Windows-DNS-Client" -o "C:\temp\mytrace-dns.etl" -ets`,
  );
  assert.deepEqual(buildStopCommands(session), [
    'logman stop "mytrace-network" -ets',
    'logman stop "mytrace-dns" -ets',
  ]);
  // `constructor` is a member that every plain object inherits, so a bare lookup in the table of
  // providers would find it.
  for (const kind of ['dns" & calc', 'constructor'])
    assert.throws(() => etw.createSession('a', [kind]), /must be one of/);
  for (const outDir of ['C:" & calc', 'C:\ncalc', 'C:\u201d; calc', '$(calc)']) {
    assert.throws(() => etw.createSession('a', ['dns'], outDir), /output directory is invalid/);
  }
  // Input is checked before anything is stored, so the refused calls left no session.
  assert.deepEqual(etw.sessions_(), [session]);
});

test('queries quote their texts and take only whole numbers', () => {
  // Quotes are doubled, the typographic one too, and 5.9 is cut to 5.
  assert.equal(
    buildWinEventQuery("it's\u2019", 5.9, '$_.Id -eq 7'),
    "Get-WinEvent -LogName 'it''s\u2019\u2019' -MaxEvents 5 | Where-Object { $_.Id -eq 7 } | Select-Object TimeCreated,Id,ProviderName,Message | ConvertTo-Json -Depth 3 -Compress",
  );
  assert.match(
    buildCounterQuery("a'b"),
    /^Get-Counter -Counter 'a''b' -MaxSamples 1 \| Select-Object -Expand/,
  );
  assert.throws(() => buildCounterQuery('a', '1; calc' as never), /must be a number/);
});

test('events and counters are read from a list, a single record or text', () => {
  // `trim` also removes the byte order mark, which `JSON.parse` would reject.
  assert.deepEqual(
    parseWinEventJson('\ufeff{"TimeCreated":"/Date(1)/","ProviderName":"P","Message":" Port: 80 "}'),
    [{ at: '/Date(1)/', provider: 'P', message: 'Port: 80', fields: { port: '80' } }],
  );
  for (const output of ['', '[null,1,{"Message":" "},{}]']) assert.deepEqual(parseWinEventJson(output), []);
  // The message keeps four lines, but the fields come from the whole block, so the port in the
  // fifth is still found.
  assert.deepEqual(parseWinEventJson('a\r\nb\nc\nd\nport 1\r\n\r\n\n\nz'), [
    { message: 'a b c d', fields: { port: '1' } },
    { message: 'z', fields: {} },
  ]);
  // The third sample has no value and the fourth no path, so both are dropped.
  const samples = parseCounterJson(
    '[{"Path":"a","CookedValue":1},{"Path":"b","CookedValue":"12.5 %"},{"Path":"c"},{"CookedValue":2}]',
  );
  assert.deepEqual(topCounters(samples), [
    { path: 'b', value: 12.5 },
    { path: 'a', value: 1 },
  ]);
  assert.deepEqual(parseCounterJson('no counters'), []);
});

test('the fields for triage are found in a message', () => {
  // `svchost.exe` gives no `processName`, as the word "process" does not stand before it.
  assert.deepEqual(
    extractFields(
      String.raw`From 10.0.0.5 port 445 by svchost.exe, Process Id: 812, file C:\Temp\a.log, hklm\Run;`,
    ),
    { ip: '10.0.0.5', port: '445', path: String.raw`C:\Temp\a.log`, key: String.raw`hklm\Run`, pid: '812' },
  );
  assert.deepEqual(extractFields('ProcessName: a-b.exe Process ID: 4'), { processName: 'a-b.exe' });
});
