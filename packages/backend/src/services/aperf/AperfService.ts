import { present } from '../../util/present.ts';
import { shortId } from '../../util/shortId.ts';
import {
  type AperfPlan,
  buildInstallCommand,
  buildPrereqCommand,
  buildReadReportCommand,
  buildRecordCommand,
  buildReportCommand,
  DEFAULT_HOST_DIR,
  programPattern,
} from './aperfCommands.ts';
import { type AperfFinding, type AperfSummary, parseAperfReport } from './parseAperfReport.ts';

/** Seconds, like the next. */
const DEFAULT_INTERVAL = 1;
const DEFAULT_PERIOD = 60;
const MAX_REPORT_CHARS = 8000;

export interface AperfResult {
  host: string;
  runName: string;
  reportPath: string;
  summary: AperfSummary;
  findings: AperfFinding[];
  /** The beginning of the report. */
  reportText: string;
  at: number;
}

/** @public */
export type AperfDeepDiveResult = AperfResult;

export interface AperfDeps {
  /** Runs a shell command on the machine; it must allow one to last the whole recording. */
  execSsh(command: string): string | Promise<string>;
  /** The path may hold a wildcard. Without this, the tool is installed every time. */
  fileExists?(path: string): boolean | Promise<boolean>;
  /** Installs the tool by other means than the install command. */
  downloadAperf?(hostDir: string): unknown;
  now?: () => number;
}

/** Profiles a Linux machine with aperf: installs it, records, and condenses the report. */
export class AperfService {
  readonly #deps: AperfDeps;

  constructor(deps: AperfDeps) {
    this.#deps = deps;
  }

  async deepDive(
    host: string,
    options: Partial<Pick<AperfPlan, 'intervalSec' | 'periodSec' | 'categories'>> = {},
  ): Promise<AperfResult> {
    const { execSsh, now = Date.now } = this.#deps;
    const { intervalSec = DEFAULT_INTERVAL, periodSec = DEFAULT_PERIOD, categories } = options;
    const plan = {
      runName: shortId('tovrel'),
      intervalSec,
      periodSec,
      categories,
      hostDir: DEFAULT_HOST_DIR,
    };
    // Built first: options that are refused must leave the machine untouched.
    const recordCommand = buildRecordCommand(plan);
    const reportName = `${plan.runName}-report`;

    await this.#install(plan.hostDir);
    // Without the kernel's events the recording is poorer, but still worth having.
    await Promise.try(execSsh, buildPrereqCommand()).catch(() => {});
    await execSsh(recordCommand);
    await execSsh(buildReportCommand(plan, reportName));
    // The report stays on the machine, where the result's path leads to it.
    const report = await Promise.try(execSsh, buildReadReportCommand(reportName)).catch(() => '');
    return {
      host,
      runName: plan.runName,
      reportPath: `${plan.hostDir}/${reportName}`,
      ...parseAperfReport(report),
      reportText: report.slice(0, MAX_REPORT_CHARS),
      at: now(),
    };
  }

  async #install(hostDir: string): Promise<void> {
    const { execSsh, fileExists, downloadAperf } = this.#deps;
    if (await Promise.try(() => fileExists?.(programPattern(hostDir))).catch(() => false)) return;
    await (downloadAperf ? downloadAperf(hostDir) : execSsh(buildInstallCommand(hostDir)));
  }
}

/** The result under the names of the metrics ledger, without a time. */
export function aperfSummaryToMetricPoint({ host, summary }: AperfResult) {
  return present({
    host,
    cpuUsagePercent: summary.cpuUsagePercent,
    memoryUsagePercent: summary.memUsagePercent,
    diskUsagePercentMax: summary.diskUsagePercentMax,
  });
}
