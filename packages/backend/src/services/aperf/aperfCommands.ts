export const DEFAULT_HOST_DIR = '/tmp/aperf';

const LATEST_RELEASE_URL = 'https://api.github.com/repos/aws/aperf/releases/latest';

/** One recording. The names and the directory are the service's own; the rest comes from its caller. */
export interface AperfPlan {
  runName: string;
  intervalSec: number;
  periodSec: number;
  hostDir: string;
  /** Names of aperf's data collectors. */
  categories?: readonly string[];
}

/** A pattern, since the archive unpacks into a folder that is named after the release. */
export function programPattern(hostDir: string): string {
  return `${hostDir}/aperf-*/aperf`;
}

/**
 * Unpacks the archive for the machine's architecture only when it has the SHA-256 digest that the release
 * publishes. In the listing each file's "digest" line comes before its download address.
 */
export function buildInstallCommand(hostDir = DEFAULT_HOST_DIR): string {
  const digestsAndAddresses = `grep -E '"(digest|browser_download_url)":'`;
  const ownArchive = String.raw`grep -m1 -B1 "browser_download_url.*$arch.*\\.tar\\.gz\""`;
  const memberOfAsset = (member: string) =>
    `$(echo "$asset" | grep '"${member}":' | tail -n1 | cut -d'"' -f4)`;
  return [
    `mkdir -p ${hostDir}`,
    `cd ${hostDir}`,
    'arch=$(uname -m)',
    `asset=$(curl -fsS ${LATEST_RELEASE_URL} | ${digestsAndAddresses} | ${ownArchive})`,
    `digest=${memberOfAsset('digest')}`,
    `curl -fsSL -o release.tar.gz "${memberOfAsset('browser_download_url')}"`,
    `echo "\${digest#sha256:}  release.tar.gz" | sha256sum -c -`,
    'tar -xzf release.tar.gz',
    'rm release.tar.gz',
    `chmod +x ${programPattern('.')}`,
    `ls ${programPattern('.')}`,
  ].join(' && ');
}

/** Lets the recording see the kernel's performance events, where sudo allows it. */
export function buildPrereqCommand(): string {
  return 'sudo sysctl -w kernel.perf_event_paranoid=-1 2>/dev/null || true';
}

/** Refuses what a shell would read as more than a word. */
export function buildRecordCommand({
  hostDir,
  runName,
  intervalSec,
  periodSec,
  categories = [],
}: AperfPlan): string {
  if (!Number.isFinite(intervalSec) || !Number.isFinite(periodSec)) {
    throw new Error('The interval and the period of a recording must be numbers.');
  }
  for (const category of categories) {
    if (/^[\w-]+$/.test(category)) continue;
    throw new Error(`The category ${JSON.stringify(category)} may hold only letters, digits, "_" and "-".`);
  }
  const include = categories.length > 0 ? ` --include ${categories.join(',')}` : '';
  return `${programPattern(hostDir)} record -r ${runName} -i ${intervalSec} -p ${periodSec}${include}`;
}

export function buildReportCommand({ hostDir, runName }: AperfPlan, reportName: string): string {
  return `${programPattern(hostDir)} report -r ${runName} -n ${reportName}`;
}

export function buildReadReportCommand(reportName: string): string {
  return `cat ${reportName}/index.html 2>/dev/null || cat ${reportName}/*.txt 2>/dev/null || echo ''`;
}
