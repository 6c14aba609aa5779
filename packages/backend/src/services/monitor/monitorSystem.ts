import { arch, hostname, platform as osPlatform, release } from 'node:os';
import type { MonitorPlatform, MonitorSystemInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { present } from '../../util/present.ts';
import { defaultShell } from '../terminal/local/defaultShell.ts';
import { sanitizeTextField } from './looseValues.ts';
import { reportedPlatform } from './monitorPlatform.ts';

/** The part of a machine's description that a sample itself can tell. */
export type CollectedSystemInfo = Omit<MonitorSystemInfo, 'connectionType' | 'platform'>;

/** Describes the machine behind a tab from what its connection has told. */
export function buildSystemSnapshot(terminal: TerminalRecord, platform: MonitorPlatform): MonitorSystemInfo {
  const { type: connectionType, systemInfo: info } = terminal;
  const base = { connectionType, platform };
  if (info) {
    const reported = reportedPlatform(info);
    // What was said of another platform does not describe this machine.
    if (reported !== 'unknown' && reported !== platform) return base;
    return {
      ...base,
      ...sanitizeSystemInfo({
        hostname: info.hostname,
        osName: info.os,
        release: info.release,
        arch: info.arch,
        shell: info.shell,
      }),
    };
  }
  if (connectionType !== 'local') return base;
  return {
    ...base,
    ...present({
      hostname: hostname(),
      osName: osPlatform(),
      release: release(),
      arch: arch(),
      shell: defaultShell(),
    }),
  };
}

/** The fields that have a value; other fields are absent. */
export function sanitizeSystemInfo(fields: Record<keyof CollectedSystemInfo, unknown>): CollectedSystemInfo {
  return present({
    hostname: sanitizeTextField(fields.hostname),
    osName: sanitizeTextField(fields.osName),
    release: sanitizeTextField(fields.release),
    arch: sanitizeTextField(fields.arch),
    shell: sanitizeTextField(fields.shell),
  });
}
