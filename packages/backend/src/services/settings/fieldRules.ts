import { isPort } from '@tovrel/shared/util/isPort.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';

// How single members of a settings block are read. A member that fails its rule is left out of the block, which is
// why the optional ones answer undefined for `present` to drop.

export function rawText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined;
}

export function textList(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const texts = value.map(optionalText).filter((text) => text !== undefined);
  return texts.length > 0 ? texts : undefined;
}

/** The number in a number or a numeric text; NaN for anything else. */
export function asNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  return rawText(value) === undefined ? Number.NaN : Number(value);
}

export function asPort(value: unknown): number | undefined {
  const port = asNumber(value);
  return isPort(port) ? port : undefined;
}

export function oneOf<const T extends string>(values: readonly T[], value: unknown): T | undefined {
  return values.find((known) => known === value);
}
