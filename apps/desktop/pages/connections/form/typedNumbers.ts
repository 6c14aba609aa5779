import { isPort } from '@tovrel/shared/util/isPort.ts';
import { plainNumber } from '../../shell/kit/plainNumber.ts';

/** An entry in the editor, where these numbers are whatever was typed until the save. */
export type WithTypedNumbers<Entry, Key extends keyof Entry> = Omit<Entry, Key> &
  Record<Key, number | string>;

/** The value as a decimal number; `fallback` when it is empty, zero or none. */
export function numberOr(value: number | string | undefined, fallback: number): number {
  const text = plainNumber(String(value));
  return (/^[+-]?[\d.]+$/.test(text) && Number(text)) || fallback;
}

/** The same of a port. */
export function portOr(value: number | string | undefined, fallback: number): number {
  const port = numberOr(value, fallback);
  return isPort(port) ? port : fallback;
}
