import { checksum } from '../util/checksum.ts';
import { asRecord } from '../util/plainObject.ts';

/** The refusal of a write whose basis is no longer what the host holds. */
export const STALE_WRITE = 'Somebody else changed these settings at the same moment.';

/** A checksum of the members of the settings' blocks that the patch is about to replace. */
export function writeBasis(settings: object, patch: object): number {
  const replaced = Object.entries(patch).map(([block, members]) =>
    Object.keys(asRecord(members)).map((member) => asRecord(asRecord(settings)[block])[member]),
  );
  return checksum(JSON.stringify(replaced));
}
