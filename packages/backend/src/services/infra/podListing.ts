import { asFiniteNumber, asList, asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { sum } from '@tovrel/shared/util/statistics.ts';
import { runProgram } from '../../util/processes/runProgram.ts';

const LISTING_TIME_LIMIT_MS = 30_000;
const PHASES = ['Pending', 'Running', 'Succeeded', 'Failed', 'Unknown'] as const;
const HEADER = /^NAME(SPACE)?\s/;
const READY_FRACTION = /^\d+\/\d+$/;
/** NAME, READY, STATUS, RESTARTS and AGE. */
const POD_COLUMNS = 5;

export interface PodStatus {
  name: string;
  namespace: string;
  /** Any other status of the listing, such as CrashLoopBackOff, is "Unknown". */
  phase: (typeof PHASES)[number];
  restarts: number;
  /** It runs, and all its containers are ready. */
  ready: boolean;
  cpuMillicores?: number;
  cpuLimitMillicores?: number;
  memMiB?: number;
  memLimitMiB?: number;
}

/** What prints the table of all pods of a cluster, by default of the one that kubectl is set to on this machine. */
export function podListingCommand(context?: string): [program: string, ...args: string[]] {
  return ['kubectl', 'get', 'pods', '-A', ...(context ? [`--context=${context}`] : [])];
}

export function runPodListing(context?: string, signal?: AbortSignal): Promise<string> {
  const [program, ...args] = podListingCommand(context);
  return runProgram(program, args, { timeLimitMs: LISTING_TIME_LIMIT_MS, signal });
}

/** The pods of a table or of kubectl's JSON list, which may also come as its text. */
export function readPodPayload(payload: unknown): PodStatus[] {
  if (typeof payload === 'string') {
    // A listing that was copied from a terminal also holds the warnings that kubectl printed before it.
    const jsonStart = payload.search(/^[ \t]*\{/m);
    return jsonStart < 0 ? parseKubectlPods(payload) : readPodList(JSON.parse(payload.slice(jsonStart)));
  }
  return readPodList(payload);
}

function readPodList(payload: unknown): PodStatus[] {
  const items = isPlainObject(payload) ? (payload.items ?? []) : undefined;
  if (!Array.isArray(items))
    throw new Error('The pods are neither a table nor a record with an "items" list.');
  return items.map(readPodItem);
}

export function parseKubectlPods(text: string): PodStatus[] {
  const lines = text.split('\n');
  const hasNamespace = lines.find((line) => HEADER.test(line))?.startsWith('NAMESPACE') ?? false;
  return lines.flatMap((line) => {
    if (HEADER.test(line)) return [];
    const fields = line.trim().split(/\s+/);
    const namespace = hasNamespace ? fields.shift()! : 'default';
    const [name = '', fraction = '', status = '', restarts = ''] = fields;
    if (fields.length < POD_COLUMNS || !READY_FRACTION.test(fraction)) return [];
    const [ready = 0, containers = 0] = fraction.split('/').map(leadingInteger);
    return { name, namespace, restarts: leadingInteger(restarts), ...condition(status, ready, containers) };
  });
}

function readPodItem(item: unknown): PodStatus {
  if (!isPlainObject(item)) throw new Error('The "items" list holds an entry that is not a pod.');
  const { name, namespace } = asRecord(item.metadata);
  const { phase, containerStatuses } = asRecord(item.status);
  const containers = asList(containerStatuses).map(asRecord);
  return {
    name: asString(name) || 'pod',
    namespace: asString(namespace) || 'default',
    restarts: sum(containers.map(({ restartCount }) => asFiniteNumber(restartCount) ?? 0)),
    ...condition(phase, containers.filter(({ ready }) => ready === true).length, containers.length),
  };
}

function condition(status: unknown, ready: number, containers: number): Pick<PodStatus, 'phase' | 'ready'> {
  return {
    phase: PHASES.find((phase) => phase === status) ?? 'Unknown',
    ready: status === 'Running' && containers > 0 && ready === containers,
  };
}

function leadingInteger(text: string): number {
  return Number(/^\d+/.exec(text)?.[0] ?? 0);
}
