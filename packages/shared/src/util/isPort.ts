/**
 * Accepts whole numbers from 1 to 65535; 0 fails.
 */
export const LAST_PORT = 65_535;

export function isPort(value: number): boolean {
  return Number.isInteger(value) && value >= 1 && value <= LAST_PORT;
}
