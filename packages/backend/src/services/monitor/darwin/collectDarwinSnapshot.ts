import { present } from '../../../util/present.ts';
import { NVIDIA_GPU_COMMAND, parseNvidiaSmiOutput } from '../gpus/nvidiaGpus.ts';
import { parseDarwinBootTime, parseDarwinLoadAvg } from '../loadAndUptime.ts';
import { unlessEmpty } from '../looseValues.ts';
import type { MonitorSample, SampleRequest } from '../MonitorSample.ts';
import { measureNetworkRates } from '../networkRates.ts';
import { MAX_TOP_PROCESSES, parseUnixProcessOutput } from '../processList.ts';
import { readSections } from '../sectionedCommand.ts';
import { aggregateSocketEntries } from '../sockets/aggregateSocketEntries.ts';
import { DARWIN_SOCKET_COMMAND, parseMacLsofOutput } from '../sockets/parseMacLsofOutput.ts';
import { parseUnixSystemSection } from '../unixSystem.ts';
import { parseDarwinCpu } from './darwinCpu.ts';
import { parseDarwinDisks } from './darwinDisks.ts';
import { parseDarwinMemorySysctl } from './darwinHardware.ts';
import { parseDarwinMemory } from './darwinMemory.ts';
import { parseDarwinNetstatInterfaces } from './netstatInterfaces.ts';

/** By these words in a command line the sampler knows itself. "comm" would be the beginning of the program's path. */
const COLUMNS = 'pid=,user=,state=,%cpu=,rss=,ucomm=,args=';
const HALF = MAX_TOP_PROCESSES / 2;
/** Here `ps` tells what a process takes now, and puts the busiest first. */
const PROCESSES_COMMAND =
  `all=$(ps -Ao ${COLUMNS} -r | grep -vF '${COLUMNS}'); printf '%s\\n' "$all" | sed ${HALF}q; ` +
  `printf '%s\\n' "$all" | sed 1,${HALF}d | sort -rn -k 5 | sed ${HALF}q`;

const DARWIN_SECTIONS = {
  system:
    'hostname; (sw_vers -productName 2>/dev/null || echo macOS); ' +
    '(sw_vers -productVersion 2>/dev/null || uname -r); uname -m; ' +
    `printf '%s\\n' "\${SHELL:-/bin/zsh}"`,
  // The first round of top covers the time since boot.
  cpu: "top -l 2 -n 0 | grep -E '^CPU usage' | tail -n 1",
  vmStat: 'vm_stat',
  memorySysctl: 'sysctl -n hw.memsize hw.logicalcpu hw.physicalcpu machdep.cpu.brand_string',
  swap: 'sysctl vm.swapusage',
  // Without the network's, for which it would wait as long as their server is away.
  disks: 'df -P -k -l',
  mounts: 'mount',
  diskList: 'diskutil list -plist | plutil -convert json -o - -',
  diskApfs: 'diskutil apfs list -plist | plutil -convert json -o - -',
  gpu: NVIDIA_GPU_COMMAND,
  network: 'netstat -ibn',
  load: 'sysctl -n vm.loadavg',
  uptime: 'sysctl -n kern.boottime',
  processes: PROCESSES_COMMAND,
  sockets: DARWIN_SOCKET_COMMAND,
};

export async function collectDarwinSnapshot(request: SampleRequest): Promise<MonitorSample> {
  const section = await readSections(request, DARWIN_SECTIONS);
  if (!section) return { error: 'Failed to execute macOS monitor command' };
  const { session, startedAt } = request;
  const hardware = parseDarwinMemorySysctl(section('memorySysctl'));
  const network = section('network');
  return present({
    system: parseUnixSystemSection(section('system')),
    loadAverage: parseDarwinLoadAvg(section('load')),
    cpu: parseDarwinCpu(section('cpu'), hardware),
    memory: parseDarwinMemory(section('vmStat'), hardware.totalBytes, section('swap')),
    disks: unlessEmpty(
      parseDarwinDisks(section('disks'), section('mounts'), section('diskList'), section('diskApfs')),
    ),
    gpus: unlessEmpty(parseNvidiaSmiOutput(section('gpu'))),
    network: network
      ? unlessEmpty(measureNetworkRates(parseDarwinNetstatInterfaces(network), startedAt, session))
      : undefined,
    processes: unlessEmpty(parseUnixProcessOutput(section('processes'))),
    uptimeSeconds: parseDarwinBootTime(section('uptime')),
    networkConnections: unlessEmpty(
      await aggregateSocketEntries(await parseMacLsofOutput(section('sockets'))),
    ),
  });
}
