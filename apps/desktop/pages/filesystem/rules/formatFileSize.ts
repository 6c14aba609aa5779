const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/** Three digits where the unit allows it. The decimals are chosen before rounding. */
export function formatFileSize(size: number): string {
  if (!Number.isFinite(size) || size <= 0) return '0 B';
  let [value, unit] = [size, 0];
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024;
  if (unit === 0 || value >= 100) return `${value.toFixed(0)} ${UNITS[unit]}`;
  return `${value.toFixed(value >= 10 ? 1 : 2)} ${UNITS[unit]}`;
}
