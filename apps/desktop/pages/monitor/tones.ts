/**
 * Maps a percentage to a colour tone through threshold functions built once per kind of figure,
 * and each tone to one of the kit's.
 */
export type MonitorTone = 'default' | 'warn' | 'danger' | 'rx' | 'tx';

/** The kit's tone behind each. */
export const KIT_TONES = {
  default: 'accent',
  warn: 'warning',
  danger: 'danger',
  rx: 'success',
  tx: 'accent',
} as const;

function byThresholds(warnFrom: number, dangerFrom: number, below: MonitorTone) {
  return (percent: number | undefined): MonitorTone => {
    if (percent === undefined) return 'default';
    // Danger is tested first, as such values pass the warning limit too.
    if (percent >= dangerFrom) return 'danger';
    return percent >= warnFrom ? 'warn' : below;
  };
}

/** Of memory and disks. */
export const resolveUsageTone = byThresholds(70, 85, 'default');
/**
 * The infinite limit keeps swap at a warning, even at 100%.
 */
export const resolveSwapTone = byThresholds(70, Number.POSITIVE_INFINITY, 'default');
export const resolveGpuMemoryTone = byThresholds(75, 90, 'rx');
export const resolveGpuPowerTone = byThresholds(80, 95, 'tx');
