// Every list operation first repairs the list that it is given. A slot keeps its number for life.
import { asList } from '@tovrel/shared/util/looseJson.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import type { LayoutTree } from './LayoutTree.ts';
import {
  buildLayoutTree,
  deriveLegacyLayoutSnapshot,
  isName,
  type LegacyLayoutProjection,
  parsePersistedLayoutV2,
} from './storedLayoutTree.ts';

/**
 * Also the order of every repaired list, and the order in which free numbers are handed out. They
 * start at 1, so a plain truth test can tell a number from none.
 */
const SAVED_LAYOUT_SLOT_NUMBERS = [1, 2, 3];
export const MAX_SAVED_LAYOUT_SLOTS = SAVED_LAYOUT_SLOT_NUMBERS.length;

/**
 * The older fields are derived from `v2` whenever a snapshot is made, so the two forms agree.
 */
export interface SavedLayoutSnapshot extends LegacyLayoutProjection {
  v2: LayoutTree;
}

export interface SavedLayoutSlot {
  /**
   * Follows from the slot number alone; an id that was stored with the slot is ignored.
   */
  id: string;
  slotNumber: number;
  /** Milliseconds since the epoch, as is `updatedAt`. */
  createdAt: number;
  updatedAt: number;
  snapshot: SavedLayoutSnapshot;
}

export interface SavedLayoutState {
  slots: SavedLayoutSlot[];
  /**
   * Null, or after normalizing the id of one of `slots`.
   */
  activeSavedLayoutId: string | null;
}

interface SlotChange {
  /**
   * The repaired list, even when nothing was saved.
   */
  slots: SavedLayoutSlot[];
  /** Null when nothing was saved. */
  slot: SavedLayoutSlot | null;
}

export function normalizeSavedLayoutState(layout: unknown): SavedLayoutState {
  const stored = asRecord(layout);
  const slots = normalizeSlots(stored.savedLayouts);
  // Looked up among the repaired slots, so an id whose slot was dropped becomes null.
  return {
    slots,
    activeSavedLayoutId: slots.find(({ id }) => id === stored.activeSavedLayoutId)?.id ?? null,
  };
}

export function createSavedLayoutSnapshot(tree: LayoutTree): SavedLayoutSnapshot {
  return { ...deriveLegacyLayoutSnapshot(tree), v2: tree };
}

export function getFirstAvailableSavedLayoutSlotNumber(
  slots: readonly SavedLayoutSlot[],
): number | undefined {
  // The lowest free number: with slots 1 and 3 taken it is 2, with all three taken undefined.
  return SAVED_LAYOUT_SLOT_NUMBERS.find((number) => slots.every(({ slotNumber }) => slotNumber !== number));
}

export function addSavedLayoutSlot(
  given: readonly SavedLayoutSlot[],
  tree: LayoutTree,
  now = Date.now(),
): SlotChange {
  const slots = normalizeSlots(given);
  const slotNumber = getFirstAvailableSavedLayoutSlotNumber(slots);
  if (!slotNumber) return { slots, slot: null };
  const snapshot = createSavedLayoutSnapshot(tree);
  const slot = { id: getSavedLayoutSlotId(slotNumber), slotNumber, createdAt: now, updatedAt: now, snapshot };
  // A number that was freed earlier can lie in the middle: 1 and 3 with a new 2 must become 1, 2,
  // 3. The sort works on the fresh array, not on `slots`.
  return { slots: [...slots, slot].sort((a, b) => a.slotNumber - b.slotNumber), slot };
}

export function overwriteSavedLayoutSlot(
  given: readonly SavedLayoutSlot[],
  slotId: string,
  tree: LayoutTree,
  now = Date.now(),
): SlotChange {
  const slots = normalizeSlots(given);
  const index = slots.findIndex(({ id }) => id === slotId);
  if (index < 0) return { slots, slot: null };
  // Id, number and `createdAt` stay; only the time of the update and the snapshot are new.
  const slot = { ...slots[index], updatedAt: now, snapshot: createSavedLayoutSnapshot(tree) };
  return { slots: slots.with(index, slot), slot };
}

/**
 * An unknown id removes nothing, and the other slots keep their numbers, which leaves a gap for
 * the next slot to fill.
 */
export function deleteSavedLayoutSlot(slots: readonly SavedLayoutSlot[], slotId: string): SavedLayoutSlot[] {
  return normalizeSlots(slots).filter(({ id }) => id !== slotId);
}

export function findSavedLayoutSlot(
  slots: readonly SavedLayoutSlot[],
  slotId: string,
): SavedLayoutSlot | undefined {
  return normalizeSlots(slots).find(({ id }) => id === slotId);
}

function getSavedLayoutSlotId(slotNumber: number): string {
  return `layout-slot-${slotNumber}`;
}

/** For each number the first usable slot that bears it. */
function normalizeSlots(stored: unknown): SavedLayoutSlot[] {
  const slots = asList(stored).flatMap((slot) => normalizeSlot(slot) ?? []);
  // Walking the numbers instead of the slots sorts the list and drops repeats in one go. Of two
  // slots with number 3 the earlier in the list stays, even if the later has the newer
  // `updatedAt`.
  return SAVED_LAYOUT_SLOT_NUMBERS.flatMap(
    (number) => slots.find(({ slotNumber }) => slotNumber === number) ?? [],
  );
}

function normalizeSlot(value: unknown): SavedLayoutSlot | null {
  const stored = asRecord(value);
  // Compared strictly, so a stored '2' is no slot number.
  const slotNumber = SAVED_LAYOUT_SLOT_NUMBERS.find((number) => number === stored.slotNumber);
  const snapshot = normalizeSnapshot(stored.snapshot);
  if (!slotNumber || !snapshot) return null;
  // Read before `createdAt`, which falls back on it: a `createdAt` of -1 beside an `updatedAt` of
  // 10 becomes 10. It does not work the other way, so a missing `updatedAt` is 0 whatever
  // `createdAt` says.
  const updatedAt = normalizeTimestamp(stored.updatedAt, 0);
  const createdAt = normalizeTimestamp(stored.createdAt, updatedAt);
  return { id: getSavedLayoutSlotId(slotNumber), slotNumber, createdAt, updatedAt, snapshot };
}

function normalizeSnapshot(value: unknown): SavedLayoutSnapshot | null {
  const stored = asRecord(value);
  const tree = parsePersistedLayoutV2(stored.v2);
  // The stored older fields are not looked at here; they are derived anew from the tree.
  if (tree) return createSavedLayoutSnapshot(tree);
  const panelOrder = asList(stored.panelOrder).filter(isName);
  const panelSizes = asList(stored.panelSizes).filter(Number.isFinite);
  // Without this test a slot that names no panel would come back with a made-up layout, as
  // buildLayoutTree gives a tree even when it has nothing to go by.
  return panelOrder.length > 0
    ? createSavedLayoutSnapshot(buildLayoutTree({ panelOrder, panelSizes }))
    : null;
}

/**
 * Zero is a valid time; negative numbers, NaN, infinities and numeric strings give the fallback.
 */
function normalizeTimestamp(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : fallback;
}
