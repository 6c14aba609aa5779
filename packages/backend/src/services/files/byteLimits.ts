import { clamp } from '@tovrel/shared/util/clamp.ts';

const KIB = 1024;
const MIB = 1024 * KIB;

export const DEFAULT_TEXT_MAX_BYTES = MIB;
export const DEFAULT_BASE64_MAX_BYTES = 32 * MIB;

export const DEFAULT_TRANSFER_CHUNK_SIZE = MIB;
export const MIN_TRANSFER_CHUNK_SIZE = 16 * KIB;
export const MAX_TRANSFER_CHUNK_SIZE = MIB;

/** The bytes that one read may hold. */
export function resolvePositiveMaxBytes(maxBytes: number | undefined, defaultBytes: number): number {
  return isPositiveNumber(maxBytes) ? Math.max(1, Math.floor(maxBytes)) : defaultBytes;
}

/** The bytes that a transfer moves at once where they pass through the host. */
export function normalizeChunkSize(chunkSize: number | undefined): number {
  if (!isPositiveNumber(chunkSize)) return DEFAULT_TRANSFER_CHUNK_SIZE;
  return clamp(Math.floor(chunkSize), MIN_TRANSFER_CHUNK_SIZE, MAX_TRANSFER_CHUNK_SIZE);
}

export function isPositiveNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}
