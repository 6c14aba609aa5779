/*
 * Reads a plain-text report line by line, with several patterns tried on each line, and gathers
 * the figures into a summary. Lines that speak of a warning or failure become the findings; if
 * there are none, fixed thresholds are applied to the summary instead. Lines that fit no pattern
 * are passed over, so an empty report gives no findings.
 */
import { present } from '../../util/present.ts';

const TOP_PROCESSES = 5;
const MIN_FINDING_CHARS = 9;
const MAX_METRIC_CHARS = 40;
const MAX_MESSAGE_CHARS = 160;

const CPU = /cpu[_ ]utilization/i;
const MEMORY = /mem(?:ory)?[_ ]utili[sz]ation/i;
const VMSTAT = /vmstat/i;
const DISK = /disk(?:stats)?\b/i;
const FIRST_NUMBER = /(\d+(?:\.\d+)?)/;
/**
 * The number must end the line, apart from a percent sign. The lookbehind lets a match start only
 * at the head of a run of digits, so a long run is not tried again from each digit.
 */
const LAST_NUMBER = /(?<!\d)(\d+(?:\.\d+)?)\s*%?$/;
/**
 * The whole line must be one name and one number, as in "python3 12".
 */
const PROCESS = /^([a-z][\w.-]*)\s+(\d+(?:\.\d+)?)%?$/i;
/**
 * Counters and devices have the same shape as a process line, so these words rule a line out.
 */
const COUNTER_OR_DEVICE =
  /cpu|mem|disk|util|stat|interrupt|hotline|alloc|^(?:dev|sda|sdb|nvme|hd|sr|loop|dm)/i;
const CRITICAL = /\b(?:critical|crit|fail)\b/i;
const WARNING = /\b(?:warn|warning)\b/i;

export interface AperfProcess {
  name: string;
  cpuPercent: number;
}

export interface AperfSummary {
  cpuUsagePercent?: number;
  memUsagePercent?: number;
  diskUsagePercentMax?: number;
  /** The busiest first. */
  topCpuProcesses?: AperfProcess[];
}

export interface AperfFinding {
  metric: string;
  value: number;
  severity: 'critical' | 'warning';
  message: string;
}

/** Condenses a report. Its own warnings are the findings; only without any are they derived from the figures. */
export function parseAperfReport(text: string): { summary: AperfSummary; findings: AperfFinding[] } {
  const lines = text.split('\n').map((line) => line.trim());
  // Undefined becomes an empty array, which flatMap drops; a figure of 0 is kept.
  const everyLine = <Found>(read: (line: string) => Found | undefined) =>
    lines.flatMap((line) => read(line) ?? []);
  // The last number is taken because device names may hold digits: "disk nvme0n1 97%" gives 97,
  // not 0.
  const disks = everyLine((line) => (DISK.test(line) ? numberIn(line, LAST_NUMBER) : undefined));
  const processes = everyLine(readProcess).sort((a, b) => b.cpuPercent - a.cpuPercent);
  // For CPU and memory the first matching line of the report wins, for disks the highest figure.
  const summary = present({
    cpuUsagePercent: everyLine((line) => numberAfter(line, CPU)).at(0),
    memUsagePercent: everyLine((line) => numberAfter(line, MEMORY) ?? numberAfter(line, VMSTAT)).at(0),
    diskUsagePercentMax: disks.sort((a, b) => b - a).at(0),
    topCpuProcesses: processes.length > 0 ? processes.slice(0, TOP_PROCESSES) : undefined,
  });
  const reported = everyLine(readFinding);
  return { summary, findings: reported.length > 0 ? reported : deriveFindings(summary) };
}

function numberIn(line: string, pattern: RegExp): number | undefined {
  const match = pattern.exec(line);
  return match ? Number(match[1]) : undefined;
}

/**
 * Digits before the label are cut off: "host7 cpu utilization 40" gives 40.
 */
function numberAfter(line: string, label: RegExp): number | undefined {
  const start = line.search(label);
  return start < 0 ? undefined : numberIn(line.slice(start), FIRST_NUMBER);
}

function readProcess(line: string): AperfProcess | undefined {
  const match = PROCESS.exec(line);
  if (!match || COUNTER_OR_DEVICE.test(line)) return undefined;
  return { name: match[1]!, cpuPercent: Number(match[2]) };
}

/**
 * Critical wins when a line has words of both kinds. The metric is the text before the first wide
 * gap, and a line without a number gets the value 0.
 */
function readFinding(line: string): AperfFinding | undefined {
  const isCritical = CRITICAL.test(line);
  if (line.length < MIN_FINDING_CHARS || !(isCritical || WARNING.test(line))) return undefined;
  return {
    metric: line.split(/\s{2,}/, 1)[0]!.slice(0, MAX_METRIC_CHARS),
    value: numberIn(line, FIRST_NUMBER) ?? 0,
    severity: isCritical ? 'critical' : 'warning',
    message: line.slice(0, MAX_MESSAGE_CHARS),
  };
}

function deriveFindings(summary: AperfSummary): AperfFinding[] {
  // A missing figure counts as 0 and so stays below every threshold.
  const { cpuUsagePercent: cpu = 0, memUsagePercent: memory = 0, diskUsagePercentMax: disk = 0 } = summary;
  const findings: AperfFinding[] = [];
  const add = (severity: AperfFinding['severity'], metric: string, value: number, message: string) =>
    findings.push({ metric, value, severity, message });
  if (cpu >= 90) add('critical', 'cpu_utilization', cpu, `aggregate CPU utilization is ${cpu}% (>= 90%)`);
  else if (cpu >= 75) add('warning', 'cpu_utilization', cpu, `aggregate CPU utilization is ${cpu}% (>= 75%)`);
  if (memory >= 90) add('critical', 'memory', memory, `memory utilization is ${memory}% (>= 90%)`);
  if (disk >= 90) add('critical', 'disk', disk, `a disk is at ${disk}% utilization (>= 90%)`);
  const busiest = summary.topCpuProcesses?.[0];
  // The list is sorted, so its first entry is enough. The share is of one CPU and may exceed 100.
  if (busiest && busiest.cpuPercent >= 50) {
    const { name, cpuPercent } = busiest;
    add(
      'warning',
      `process:${name}`,
      cpuPercent,
      `top CPU process "${name}" is using ${cpuPercent}% of one CPU`,
    );
  }
  return findings;
}
