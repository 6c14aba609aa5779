import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { MonitoredTerminals } from './MonitoredTerminals.ts';
import type { MonitorSession } from './MonitorSession.ts';
import type { CollectedSystemInfo } from './monitorSystem.ts';

export interface SampleRequest {
  terminals: MonitoredTerminals;
  /** The tab through which the machine is asked. */
  terminalId: string;
  startedAt: number;
  /** Holds the counters of the previous sample; without it a sample stands alone. */
  session?: MonitorSession;
}

/** What one machine has told, before it is addressed to a tab. */
export interface MonitorSample extends Omit<ResourceMonitorSnapshot, 'timestamp' | 'terminalId' | 'system'> {
  system?: CollectedSystemInfo;
}
