import { quotePowerShellString } from '../../util/text/quotePowerShellString.ts';

/** The kinds of trace, each with the Windows provider that it listens to. */
export const ETW_PROVIDERS = {
  network: 'Microsoft-Windows-Kernel-Network',
  file: 'Microsoft-Windows-Kernel-File',
  registry: 'Microsoft-Windows-Kernel-Registry',
  process: 'Microsoft-Windows-Kernel-Process',
  dns: 'Microsoft-Windows-DNS-Client',
  power: 'Microsoft-Windows-Kernel-Power',
} as const;

export type EtwProviderKind = keyof typeof ETW_PROVIDERS;

/** One trace a provider. `EtwService` sees to it that its texts are safe between double quotes. */
export interface EtwSession {
  id: string;
  name: string;
  providers: EtwProviderKind[];
  /** How the paths of the trace files begin. */
  outFile: string;
  createdAt: number;
}

const AS_JSON = 'ConvertTo-Json -Depth 3 -Compress';

export function buildStartCommands({ name, providers, outFile }: EtwSession): string[] {
  return providers.map(
    (kind) =>
      `logman create trace "${name}-${kind}" -p "${ETW_PROVIDERS[kind]}" -o "${outFile}-${kind}.etl" -ets`,
  );
}

export function buildStopCommands({ name, providers }: EtwSession): string[] {
  return providers.map((kind) => `logman stop "${name}-${kind}" -ets`);
}

/** The line whose output `parseWinEventJson` reads. `filter` is PowerShell code and must be the caller's own. */
export function buildWinEventQuery(logName: string, maxEvents = 100, filter?: string): string {
  return [
    `Get-WinEvent -LogName ${quotePowerShellString(logName)} -MaxEvents ${wholeNumber(maxEvents)}`,
    ...(filter ? [`Where-Object { ${filter} }`] : []),
    'Select-Object TimeCreated,Id,ProviderName,Message',
    AS_JSON,
  ].join(' | ');
}

/** The line whose output `parseCounterJson` reads. */
export function buildCounterQuery(counterPath: string, samples = 1): string {
  return [
    `Get-Counter -Counter ${quotePowerShellString(counterPath)} -MaxSamples ${wholeNumber(samples)}`,
    'Select-Object -ExpandProperty CounterSamples',
    'Select-Object Path,CookedValue',
    AS_JSON,
  ].join(' | ');
}

function wholeNumber(count: number): number {
  const whole = Math.trunc(count);
  if (!Number.isSafeInteger(whole)) throw new Error(`The count of a query must be a number, not ${count}.`);
  return whole;
}
