import type { MonitorGpuInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { percent, roundToTenth, sanitizeTextField } from '../looseValues.ts';

export const ENRIGIN_GPU_QUERY_MARKER = '__KORVASH_ENRIGIN_GPU_QUERY__';
const ENRIGIN_GPU_DMON_MARKER = '__KORVASH_ENRIGIN_GPU_DMON__';

/** The tool may be for administrators only; a password is never asked for. */
export const ERSMI_GPU_COMMAND = [
  'if command -v ersmi >/dev/null 2>&1; then',
  'korvash_ersmi(){ ersmi "$@" || { command -v sudo >/dev/null 2>&1 && sudo -n ersmi "$@"; }; };',
  `printf '%s\\n' '${ENRIGIN_GPU_QUERY_MARKER}'; korvash_ersmi -q;`,
  `printf '%s\\n' '${ENRIGIN_GPU_DMON_MARKER}'; korvash_ersmi -dmon -c 1;`,
  'fi',
].join(' ');

const NUMBER = /[-+]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[-+]?\d+)?/i;
const MEMORY_AMOUNT = new RegExp(`(${NUMBER.source})\\s*(?:([KMGT])i?B)?`, 'i');
const MIB_PER_UNIT: Readonly<Record<string, number>> = { K: 1 / 1024, M: 1, G: 1024, T: 1024 ** 2 };

const BLOCK_HEAD = /^[ \t]*DEV\s+ID\s+(\d+)/m;

type DeviceReport = Partial<Omit<MonitorGpuInfo, 'utilizationPercent'>>;
type DeviceLoad = Partial<MonitorGpuInfo>;

/** Joins the tool's device report with its table of current figures, by device. */
export function parseErsmiGpuOutput(text: string): MonitorGpuInfo[] {
  const [, rest = ''] = splitOnce(text, ENRIGIN_GPU_QUERY_MARKER);
  const reports = parseErsmiQueryInfo(splitOnce(rest, ENRIGIN_GPU_DMON_MARKER)[0]);
  const loads = parseErsmiDmonInfo(splitOnce(text, ENRIGIN_GPU_DMON_MARKER)[1]);
  const indexes = new Set([...reports.keys(), ...loads.keys()]);
  return [...indexes]
    .sort((a, b) => a - b)
    .map((index) => mergeDevice(index, reports.get(index) ?? {}, loads.get(index) ?? {}));
}

function mergeDevice(index: number, report: DeviceReport, load: DeviceLoad): MonitorGpuInfo {
  const memoryTotalMiB = load.memoryTotalMiB ?? report.memoryTotalMiB ?? 0;
  const memoryUsagePercent =
    load.memoryUsagePercent ??
    (report.memoryUsedMiB !== undefined && memoryTotalMiB > 0
      ? percent(report.memoryUsedMiB, memoryTotalMiB)
      : undefined);
  const memoryUsedMiB =
    memoryUsagePercent !== undefined && memoryTotalMiB > 0
      ? roundToTenth((memoryTotalMiB * memoryUsagePercent) / 100)
      : (report.memoryUsedMiB ?? 0);
  return present({
    name: report.name ?? `Enrigin ECU ${index}`,
    utilizationPercent: load.utilizationPercent ?? 0,
    memoryUsedMiB,
    memoryTotalMiB,
    memoryUsagePercent,
    temperatureC: load.temperatureC ?? report.temperatureC,
    powerUsageWatts: load.powerUsageWatts ?? report.powerUsageWatts,
    powerLimitWatts: report.powerLimitWatts,
    powerState: report.powerState,
    memoryClockMHz: load.memoryClockMHz ?? report.memoryClockMHz,
  });
}

/** The device report: a block a device, each of labels and values. */
function parseErsmiQueryInfo(region: string): Map<number, DeviceReport> {
  const reports = new Map<number, DeviceReport>();
  const [, ...parts] = region.split(BLOCK_HEAD);
  for (let part = 0; part < parts.length; part += 2) {
    const values = labeledValues(parts[part + 1]!);
    reports.set(Number(parts[part]), {
      name: values.get('dev name'),
      memoryTotalMiB: parseErsmiMemoryMiB(values.get('mem size')),
      memoryUsedMiB: parseErsmiMemoryMiB(values.get('mem usage')),
      temperatureC: parseErsmiNumber(values.get('ecu temp')),
      powerUsageWatts: parseErsmiNumber(values.get('cur power')),
      powerLimitWatts: parseErsmiNumber(values.get('en power capa') ?? values.get('power capa')),
      powerState: values.get('dpm level'),
      memoryClockMHz: parseErsmiNumber(values.get('mem clk')),
    });
  }
  return reports;
}

/** The first value of each label, by the label in lower case. */
function labeledValues(block: string): Map<string, string | undefined> {
  const values = new Map<string, string | undefined>();
  for (const line of block.split('\n')) {
    const [label, value] = splitOnce(line, ':').map((part) => part.trim());
    const key = label?.toLowerCase();
    if (key && value && !values.has(key)) values.set(key, sanitizeTextField(value));
  }
  return values;
}

/** The table of current figures: a line a device, headings aside. */
function parseErsmiDmonInfo(region: string): Map<number, DeviceLoad> {
  const loads = new Map<number, DeviceLoad>();
  for (const line of region.split('\n')) {
    const fields = line.trim().split(/\s+/);
    if (fields.length < 12 || !/^\d+$/.test(fields[0]!)) continue;
    loads.set(Number(fields[0]), {
      powerUsageWatts: parseErsmiNumber(fields[1]),
      temperatureC: parseErsmiNumber(fields[2]),
      utilizationPercent: parseErsmiNumber(fields[3]),
      memoryUsagePercent: parseErsmiNumber(fields[7]),
      memoryTotalMiB: parseErsmiMemoryMiB(fields[8]),
      memoryClockMHz: parseErsmiNumber(fields[10]),
    });
  }
  return loads;
}

function parseErsmiNumber(text = ''): number | undefined {
  const number = NUMBER.exec(text)?.[0];
  return number === undefined ? undefined : roundToTenth(Number(number));
}

/** An amount without a unit counts as MiB. */
function parseErsmiMemoryMiB(text = ''): number | undefined {
  const [, amount, unit = 'M'] = MEMORY_AMOUNT.exec(text) ?? [];
  return amount === undefined ? undefined : roundToTenth(Number(amount) * MIB_PER_UNIT[unit.toUpperCase()]!);
}

/** The text before and after the first `separator`; without one, all of it is before. */
function splitOnce(text: string, separator: string): [before: string, after: string] {
  const at = text.indexOf(separator);
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + separator.length)];
}
