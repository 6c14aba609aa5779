/*
 * Runs the monitor script on a Windows machine and turns the JSON it prints into a sample.
 * Running, parsing and normalising follow one another: the first two can end in a sample that
 * holds only an error, and after them each part is read under a long or a short key and passed
 * through its normaliser, while lists that turn out empty are left out. Sockets take one step more
 * and are folded into rows before they go into the sample.
 */
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../../util/present.ts';
import type { ExecOnSessionResult } from '../../terminal/TerminalBackend.ts';
import { byUsedBytes } from '../diskTable.ts';
import { asNumber, coerceArray, unlessEmpty } from '../looseValues.ts';
import type { MonitorSample, SampleRequest } from '../MonitorSample.ts';
import { aggregateSocketEntries } from '../sockets/aggregateSocketEntries.ts';
import { WINDOWS_MONITOR_SCRIPT } from './monitorScript.ts';
import {
  normalizeDisk,
  normalizeGpu,
  normalizeNetwork,
  normalizeProcess,
  normalizeSocketEntry,
  normalizeWindowsCpu,
  normalizeWindowsMemory,
  normalizeWindowsSystem,
  readerOf,
} from './normalizePayload.ts';

/**
 * The final dash makes PowerShell take its commands from standard input, where the script is sent.
 */
const MONITOR_COMMAND = 'powershell.exe -NoLogo -NoProfile -NonInteractive -Command -';
/** The first run after the machine's start also loads its performance counters, hence a second, longer try. */
const ATTEMPT_TIMEOUTS_MS = [20_000, 25_000];
/** A volume without a letter or a folder, such as that for recovery: nearly full by nature, and nobody writes to it. */
const UNMOUNTED = '\\\\?\\';

export async function collectWindowsSnapshot(request: SampleRequest): Promise<MonitorSample> {
  const output = await executeWindowsMonitorCommand(request);
  if (!output) return { error: 'Failed to execute Windows monitor command' };
  if (isBlank(output)) {
    return { error: output.stderr.trim() || 'Windows monitor command returned no data' };
  }
  let payload: PlainObject;
  try {
    payload = parseWindowsMonitorPayload(output.stdout.trim());
  } catch (error) {
    return { error: `Failed to parse Windows monitor snapshot: ${(error as Error).message}` };
  }

  const read = readerOf(payload);
  // A lone value becomes a list of one, and a value that its normaliser answers with undefined
  // adds nothing to the list.
  const list = <T>(name: string, key: string, normalize: (value: unknown) => T | undefined): T[] =>
    coerceArray(read(name, key)).flatMap((value) => normalize(value) ?? []);
  const disks = list('disks', 'd', normalizeDisk).filter(
    ({ totalBytes, mountPoint }) => totalBytes !== 0 && !mountPoint.startsWith(UNMOUNTED),
  );
  const sockets = list('sockets', 'k', normalizeSocketEntry);
  return present({
    system: normalizeWindowsSystem(read('system', 's')),
    cpu: normalizeWindowsCpu(read('cpu', 'c')),
    memory: normalizeWindowsMemory(read('memory', 'm')),
    disks: unlessEmpty(byUsedBytes(disks)),
    gpus: unlessEmpty(list('gpus', 'g', normalizeGpu)),
    network: unlessEmpty(list('network', 'n', normalizeNetwork)),
    processes: unlessEmpty(list('processes', 'p', normalizeProcess)),
    networkConnections: unlessEmpty(await aggregateSocketEntries(sockets)),
    uptimeSeconds: asNumber(read('uptimeSeconds', 'u')),
  });
}

/** The first output that holds anything, else the last one that came at all. */
async function executeWindowsMonitorCommand({
  terminals,
  terminalId,
}: SampleRequest): Promise<ExecOnSessionResult | null> {
  const stdin = `${WINDOWS_MONITOR_SCRIPT}\r\n`;
  let last: ExecOnSessionResult | null = null;
  for (const timeoutMs of ATTEMPT_TIMEOUTS_MS) {
    const output = await terminals.execOnTerminal(terminalId, MONITOR_COMMAND, timeoutMs, { stdin });
    if (output && !isBlank(output)) return output;
    // A null must not replace an earlier blank output, whose stderr may hold the reason for the
    // failure.
    last = output ?? last;
  }
  return last;
}

function isBlank({ stdout }: ExecOnSessionResult): boolean {
  return stdout.trim() === '';
}

/** Profiles and warnings may print lines around the record. */
function parseWindowsMonitorPayload(text: string): PlainObject {
  try {
    return parseRecord(text);
  } catch (error) {
    // Trimming also takes off a carriage return, which would otherwise hide the closing brace. Of
    // several lines in braces the last one is taken.
    const record = text
      .split('\n')
      .map((line) => line.trim())
      .findLast((line) => line.startsWith('{') && line.endsWith('}'));
    // With no such line, the error about the whole text is the one to report.
    if (record === undefined) throw error;
    return parseRecord(record);
  }
}

function parseRecord(text: string): PlainObject {
  const value: unknown = JSON.parse(text);
  // JSON.parse also accepts arrays, numbers and null, which are no records to read parts from.
  if (!isPlainObject(value)) throw new Error('The output is not a record.');
  return value;
}
