/**
 * Reads text that network devices print: neighbor listings, configurations and prompts. The
 * functions are independent of each other, keep no state and work on strings alone, without
 * contacting a device.
 */
const DIFF_HEAD_CHARS = 200;

export interface CdpNeighbor {
  device: string;
  localIntf: string;
  remoteIntf: string;
}

export interface ConfigDiffResult {
  changed: boolean;
  /** The beginnings of both configurations, not a difference line by line. */
  unified: string;
}

export function parseCdpNeighbors(listing: string): CdpNeighbor[] {
  return listing
    .split(/Device ID:/i)
    .slice(1)
    .map((block) => ({
      device: block.split('\n', 1)[0]!.trim(),
      localIntf: /Interface:\s*(\S+)/i.exec(block)?.[1] ?? '',
      remoteIntf: /Port ID[^:]{0,200}:\s*(\S+)/i.exec(block)?.[1] ?? '',
    }))
    .filter(({ device }) => device !== '');
}

/** Carriage returns and white space at the end are no difference. */
export function configDiff(runningConfig: string, startupConfig: string): ConfigDiffResult {
  const clean = (config: string) => config.replaceAll('\r', '').trimEnd();
  const running = clean(runningConfig);
  const startup = clean(startupConfig);
  if (running === startup) return { changed: false, unified: '' };
  const head = (config: string) => config.slice(0, DIFF_HEAD_CHARS);
  return { changed: true, unified: `--- startup\n+++ running\n-${head(startup)}\n+${head(running)}` };
}

export function inConfigMode(prompt: string): boolean {
  const text = prompt.trimEnd();
  // Only the last bracket group counts: "sw1(config-if)#" is cut to "sw1(config-if", which
  // contains "(config", while "sw1#" already fails the first test.
  return text.endsWith(')#') && text.slice(0, -2).split(')').at(-1)!.includes('(config');
}
