/*
 * Chooses the collector for the machine's platform, runs it and wraps its sample with a timestamp
 * and the system data. The platform has to be resolved first, as it selects the collector and also
 * feeds buildSystemSnapshot. Errors arrive in two ways, returned by a collector in its sample or
 * thrown on the way, and both end in the error field.
 */
import type { MonitorPlatform, ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { collectDarwinSnapshot } from './darwin/collectDarwinSnapshot.ts';
import { collectLinuxSnapshot } from './linux/collectLinuxSnapshot.ts';
import type { MonitorSample, SampleRequest } from './MonitorSample.ts';
import { resolveTargetPlatform } from './monitorPlatform.ts';
import { buildSystemSnapshot } from './monitorSystem.ts';
import { collectWindowsSnapshot } from './windows/collectWindowsSnapshot.ts';

const COLLECTORS: Record<MonitorPlatform, (request: SampleRequest) => Promise<MonitorSample>> = {
  windows: collectWindowsSnapshot,
  darwin: collectDarwinSnapshot,
  linux: collectLinuxSnapshot,
  unknown: async () => ({ error: 'Unsupported monitor platform' }),
};

/** Samples the machine behind a tab. It never fails: what went wrong stands in the snapshot. */
export async function takeSnapshot(
  request: SampleRequest,
  terminal: TerminalRecord,
): Promise<Omit<ResourceMonitorSnapshot, 'terminalId'>> {
  const { terminals, session, startedAt: timestamp } = request;
  try {
    const platform = await resolveTargetPlatform(terminals, terminal, session);
    const { system, ...parts } = await COLLECTORS[platform](request);
    // A sample with an error leaves the earlier time in place, so the time stays that of the last
    // good sample.
    if (session && !parts.error && platform !== 'windows') session.previousSampleTime = timestamp;
    // What the machine itself says stands over what the connection has told of it.
    return { timestamp, system: { ...buildSystemSnapshot(terminal, platform), ...system }, ...parts };
  } catch (error) {
    return { timestamp, error: messageOf(error) };
  }
}
