import { present } from '../../../util/present.ts';
import { parseDfOutput } from '../diskTable.ts';
import { LINUX_GPU_COMMAND, parseLinuxGpuOutput } from '../gpus/linuxGpus.ts';
import { parseLoadAvg, parseUptime } from '../loadAndUptime.ts';
import { unlessEmpty } from '../looseValues.ts';
import type { MonitorSample, SampleRequest } from '../MonitorSample.ts';
import { measureNetworkRates } from '../networkRates.ts';
import { parseUnixProcessOutput } from '../processList.ts';
import { readSections } from '../sectionedCommand.ts';
import { aggregateSocketEntries } from '../sockets/aggregateSocketEntries.ts';
import { LINUX_SOCKET_COMMAND, parseLinuxSocketEntries } from '../sockets/linuxSockets.ts';
import { parseUnixSystemSection } from '../unixSystem.ts';
import { parseLinuxMeminfo } from './procMeminfo.ts';
import { parseLinuxNetDev } from './procNetDev.ts';
import { PROCESSES_COMMAND, readProcessTimes } from './procProcesses.ts';
import { parseProcStatForCpu } from './procStat.ts';

/** One line whatever the file holds, also when there is none: the lines after it are told apart by their order. */
const OS_NAME_COMMAND =
  `(awk -F= '/^(PRETTY_NAME|ID)=/{gsub(/"/,"",$2); print $2; found=1; exit} END{exit !found}' ` +
  '/etc/os-release 2>/dev/null || echo Linux)';

/**
 * It hangs while the server of a network share is away. Then the machine's own disks have to do. Over SSHFS not even a
 * signal ends it, so that each sample would leave one more; BusyBox cannot leave that out.
 */
const DISKS_COMMAND =
  'without=; timeout 4 df -xfuse.sshfs / >/dev/null && without=-xfuse.sshfs; ' +
  'if timeout 4 true; then timeout 4 df -P -k $without; [ $? -lt 124 ] || timeout 4 df -P -k -l; else df -P -k; fi';

/** Of the machine's own disks; BusyBox cannot leave the others out. */
const INODES_COMMAND = 'timeout 4 df -P -i -l || timeout 4 df -P -i';

/** With nothing to compare it to, a single reading would tell of the time since boot. */
const FIRST_CPU_COMMAND = `before=$(${PROCESSES_COMMAND}); cat /proc/stat; sleep 0.3 || sleep 1; cat /proc/stat`;

/**
 * Leaves the network drives out of the search path. What the machine does not have is looked for in all of it, and where a
 * server is away each sample would leave one more process that no signal ends.
 */
const OWN_PATH_COMMAND =
  `PATH=$(PATH=/usr/bin:/bin:$PATH awk -v path="$PATH" '` +
  '$1 ~ /^[^\\/]+:|^\\/\\// || $3 == "autofs" { gsub(/\\\\040/, " ", $2); away[$2 "/"] } ' +
  'END { count = split(path, folders, ":"); for (i = 1; i <= count; i++) { own = folders[i] ":"; ' +
  'for (point in away) if (index(folders[i] "/", point) == 1) own = ""; printf "%s", own } ' +
  `print "/usr/bin:/bin" }' /proc/mounts || echo "$PATH")`;

const LINUX_SECTIONS = {
  system:
    `${OWN_PATH_COMMAND}; (hostname || uname -n); ${OS_NAME_COMMAND}; uname -r; uname -m; ` +
    `printf '%s\\n' "\${SHELL:-/bin/sh}"`,
  cpu: 'cat /proc/stat',
  memory: 'cat /proc/meminfo',
  disks: DISKS_COMMAND,
  inodes: INODES_COMMAND,
  mounts: 'cat /proc/mounts',
  gpu: LINUX_GPU_COMMAND,
  network: 'cat /proc/net/dev',
  load: 'cat /proc/loadavg',
  uptime: 'cat /proc/uptime',
  processes: PROCESSES_COMMAND,
  sockets: LINUX_SOCKET_COMMAND,
};

export async function collectLinuxSnapshot(request: SampleRequest): Promise<MonitorSample> {
  const { session, startedAt } = request;
  const section = await readSections(request, {
    ...LINUX_SECTIONS,
    ...(session?.previousCpuCounters
      ? { processes: `before='${session.previousProcessTimes ?? ''}'; ${PROCESSES_COMMAND}` }
      : { cpu: FIRST_CPU_COMMAND }),
  });
  if (!section) return { error: 'Failed to execute Linux monitor command' };
  const network = section('network');
  const processes = section('processes');
  if (session) session.previousProcessTimes = readProcessTimes(processes);
  return present({
    system: parseUnixSystemSection(section('system')),
    loadAverage: parseLoadAvg(section('load')),
    cpu: parseProcStatForCpu(section('cpu'), session),
    memory: parseLinuxMeminfo(section('memory')),
    disks: unlessEmpty(parseDfOutput(section('disks'), section('inodes'), section('mounts'))),
    gpus: unlessEmpty(parseLinuxGpuOutput(section('gpu'))),
    network: network
      ? unlessEmpty(measureNetworkRates(parseLinuxNetDev(network), startedAt, session))
      : undefined,
    processes: unlessEmpty(parseUnixProcessOutput(processes)),
    uptimeSeconds: parseUptime(section('uptime')),
    networkConnections: unlessEmpty(
      await aggregateSocketEntries(await parseLinuxSocketEntries(section('sockets'))),
    ),
  });
}
