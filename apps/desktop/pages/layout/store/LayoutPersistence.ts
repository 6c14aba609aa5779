import type { LayoutSettings } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { makeAutoObservable } from 'mobx';
import type { LayoutTree } from '../tree/LayoutTree.ts';
import {
  addSavedLayoutSlot,
  createSavedLayoutSnapshot,
  deleteSavedLayoutSlot,
  findSavedLayoutSlot,
  MAX_SAVED_LAYOUT_SLOTS,
  normalizeSavedLayoutState,
  overwriteSavedLayoutSlot,
  type SavedLayoutSlot,
} from '../tree/savedLayoutSlots.ts';
import type { LayoutOwner } from './LayoutOwner.ts';

/** A burst of changes gives one write, this long after the last. */
const SAVE_DELAY_MS = 120;

const log = logger('Layout');

interface LiveLayout {
  readonly tree: LayoutTree;
  readonly isReady: boolean;
  /** False when the tree is refused. */
  mayRestoreTree(tree: LayoutTree): Promise<boolean>;
  restoreTree(tree: LayoutTree): boolean;
}

/** The saved slots, and the writing of them and of the live tree into the settings. */
export class LayoutPersistence {
  savedLayoutSlots: SavedLayoutSlot[] = [];
  /** The slot into which every change of the live layout is saved too. */
  activeSavedLayoutId: string | null = null;

  readonly #owner: LayoutOwner;
  readonly #live: LiveLayout;
  #persistTimer: ReturnType<typeof setTimeout> | undefined;
  #layoutSaveRequestId = 0;
  #isHeld = false;

  constructor(owner: LayoutOwner, live: LiveLayout) {
    this.#owner = owner;
    this.#live = live;
    makeAutoObservable(this, {}, { deep: false, autoBind: true });
  }

  /** Never before the stored layout is read: a write would replace it, and all slots, by the defaults. */
  get canUseSavedLayoutSlots(): boolean {
    return this.#live.isReady && this.#owner.shouldPersistLayout();
  }

  get canSaveCurrentLayoutSlot(): boolean {
    return this.canUseSavedLayoutSlots && this.savedLayoutSlots.length < MAX_SAVED_LAYOUT_SLOTS;
  }

  loadSlots(layout: unknown): void {
    const { slots, activeSavedLayoutId } = normalizeSavedLayoutState(layout);
    this.savedLayoutSlots = slots;
    this.activeSavedLayoutId = activeSavedLayoutId;
  }

  saveLayoutDebounced(): void {
    if (!this.canUseSavedLayoutSlots || this.#isHeld) return;
    this.#updateActiveSavedLayoutSnapshot();
    clearTimeout(this.#persistTimer);
    this.#persistTimer = setTimeout(
      () => log.inBackground('Saving the layout', this.saveLayout()),
      SAVE_DELAY_MS,
    );
  }

  /** Keeps writes back while a divider is held, however often the hand rests. */
  holdWrites(): void {
    clearTimeout(this.#persistTimer);
    this.#isHeld = true;
  }

  releaseWrites(): void {
    this.#isHeld = false;
    this.saveLayoutDebounced();
  }

  async saveLayout(): Promise<void> {
    if (!this.canUseSavedLayoutSlots) return;
    const layout = this.#beginWrite();
    const requestId = this.#layoutSaveRequestId;
    await korvash.settings.set({ layout });
    if (requestId === this.#layoutSaveRequestId) this.#owner.applyLayoutSettings(layout);
  }

  /** The last write of a page that is going away. */
  flushPendingSaveSync(): void {
    if (!this.canUseSavedLayoutSlots) return;
    const layout = this.#beginWrite();
    try {
      korvash.settings.setSync({ layout });
      this.#owner.applyLayoutSettings(layout);
    } catch (error) {
      log.error('Failed to flush layout before window unload', error);
    }
  }

  /** Saves the live layout under the lowest free number, and makes that slot the active one. */
  async saveCurrentLayoutSlot(): Promise<SavedLayoutSlot | null> {
    if (!this.canSaveCurrentLayoutSlot) return null;
    const { slots, slot } = addSavedLayoutSlot(this.savedLayoutSlots, this.#live.tree);
    this.savedLayoutSlots = slots;
    this.activeSavedLayoutId = slot?.id ?? null;
    await this.saveLayout();
    return slot;
  }

  /** The layout that is left stays in the slot that was active. A refusal leaves a pending write pending. */
  async applySavedLayoutSlot(slotId: string): Promise<boolean> {
    if (!this.canUseSavedLayoutSlots) return false;
    this.#updateActiveSavedLayoutSnapshot();
    const slot = findSavedLayoutSlot(this.savedLayoutSlots, slotId);
    if (!slot || !(await this.#live.mayRestoreTree(slot.snapshot.v2))) return false;
    // Restoring re-creates chats, which asks for a write: that must not reach the slot that is being left.
    const leftSlotId = this.activeSavedLayoutId;
    this.activeSavedLayoutId = null;
    const isRestored = this.#live.restoreTree(slot.snapshot.v2);
    this.activeSavedLayoutId = isRestored ? slotId : leftSlotId;
    if (isRestored) await this.saveLayout();
    return isRestored;
  }

  async deleteSavedLayoutSlot(slotId: string): Promise<boolean> {
    const slots = deleteSavedLayoutSlot(this.savedLayoutSlots, slotId);
    if (!this.canUseSavedLayoutSlots || slots.length === this.savedLayoutSlots.length) return false;
    this.savedLayoutSlots = slots;
    if (this.activeSavedLayoutId === slotId) this.activeSavedLayoutId = null;
    await this.saveLayout();
    return true;
  }

  #updateActiveSavedLayoutSnapshot(): void {
    if (!this.activeSavedLayoutId) return;
    const { slots, slot } = overwriteSavedLayoutSlot(
      this.savedLayoutSlots,
      this.activeSavedLayoutId,
      this.#live.tree,
    );
    this.savedLayoutSlots = slots;
    this.activeSavedLayoutId = slot?.id ?? null;
  }

  /** The entry to write. From here on the answers of older writes no longer count. */
  #beginWrite(): LayoutSettings {
    clearTimeout(this.#persistTimer);
    this.#layoutSaveRequestId++;
    this.#updateActiveSavedLayoutSnapshot();
    const { v2, ...legacy } = createSavedLayoutSnapshot(this.#live.tree);
    return {
      ...legacy,
      v2: { ...v2 },
      savedLayouts: this.savedLayoutSlots.map((slot) => ({ ...slot })),
      activeSavedLayoutId: this.activeSavedLayoutId,
    };
  }
}
