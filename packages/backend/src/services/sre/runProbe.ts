import type { Probe } from '@tovrel/shared/observability/observability.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

export const DEFAULT_PROBE_INTERVAL_MS = 60_000;
const DEFAULT_PORT = 22;
const HTTP_OK = 200;
const FIRST_HTTP_ERROR = 400;

export interface Probers {
  probeTcp?: (address: string, port: number) => boolean | Promise<boolean>;
  probeSsh?: (address: string) => boolean | Promise<boolean>;
  /** Answers the status code. */
  probeHttp?: (address: string) => number | Promise<number>;
  probeCommand?: (address: string) => boolean | Promise<boolean>;
}

/** How the owner of a probe words that it could not be run. */
export interface ProbeTexts {
  missingProber(kind: string): string;
  unknownKind(kind: string): string;
}

/** Asks the prober of the probe's kind. Never fails: whatever goes wrong is the outcome's `error`. */
export async function runProbe(
  probe: Probe,
  probers: Probers,
  texts: ProbeTexts,
): Promise<{ ok: boolean; error?: string }> {
  try {
    return { ok: await ask(probe, probers, texts) };
  } catch (failure) {
    const error = messageOf(failure);
    return error ? { ok: false, error } : { ok: false };
  }
}

async function ask({ kind, address, expect }: Probe, probers: Probers, texts: ProbeTexts): Promise<boolean> {
  const missing = (): never => {
    throw new Error(texts.missingProber(kind));
  };
  switch (kind) {
    case 'tcp':
      return (probers.probeTcp ?? missing)(address, expect ?? DEFAULT_PORT);
    case 'ssh':
      return (probers.probeSsh ?? missing)(address);
    case 'command':
      return (probers.probeCommand ?? missing)(address);
    case 'http':
      return isExpectedStatus(await (probers.probeHttp ?? missing)(address), expect);
    default:
      throw new Error(texts.unknownKind(kind));
  }
}

/** Who expects 200 is content with any success or redirect. */
function isExpectedStatus(status: number, expected = HTTP_OK): boolean {
  return expected === HTTP_OK ? status >= HTTP_OK && status < FIRST_HTTP_ERROR : status === expected;
}
