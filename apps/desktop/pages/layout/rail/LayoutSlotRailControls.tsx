/*
 * Lets the user apply, save and delete saved layouts through the layout's persistence object.
 * Applying starts on the click itself, while saving and deleting first set the pending question,
 * and start only when its dialog is confirmed. All of them pass through run, which holds the busy
 * flag that disables the slot and save buttons, and turns a failure into a toast. The slots and
 * the active one are read from persistence; only the menu, the question and the busy flag are
 * local.
 */
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { Plus } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { ConfirmDialog } from '../../shell/kit/ConfirmDialog.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Menu, MenuItem } from '../../shell/kit/Menu.tsx';
import { SlotButton } from '../../shell/kit/SlotButton.tsx';
import { toastStore } from '../../shell/state/toastStore.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import type { SavedLayoutSlot } from '../tree/savedLayoutSlots.ts';

/** The saved layouts: a click applies one, its menu deletes it, and the plus saves the present layout. */
export const LayoutSlotRailControls = observer(function LayoutSlotRailControls({
  store,
}: {
  store: AppStore;
}) {
  const { persistence } = store.layout;
  const { common, layout: texts } = store.i18n.t;
  const [menu, setMenu] = useState<{ slot: SavedLayoutSlot; x: number; y: number } | null>(null);
  // One field serves both questions, so at most one dialog is open: 'save' asks about saving, and
  // a slot asks about deleting that slot.
  const [pending, setPending] = useState<'save' | SavedLayoutSlot | null>(null);
  const [isBusy, setBusy] = useState(false);
  // This return has to stay below the hooks. The condition can change while the component is
  // mounted, and React needs the same hooks in the same order on each render.
  if (!persistence.canUseSavedLayoutSlots) return null;

  /** After a failure the question stays open, for another try. */
  const run = (operation: Promise<unknown>) => {
    // The rejection is handled before finally, so the flag is cleared after either outcome. A
    // promise that resolves closes the question whatever its value, so a refusal reported as false
    // or null closes it just as a success does.
    setBusy(true);
    operation
      .then(
        () => setPending(null),
        (error: unknown) =>
          toastStore.push({ kind: 'danger', title: common.saveFailed, message: messageOf(error) }),
      )
      .finally(() => setBusy(false));
  };
  // The props shared by both dialogs. Open can be fixed at true because a dialog is mounted only
  // while its question is pending.
  const question = {
    open: true,
    loading: isBusy,
    cancelText: common.cancel,
    onCancel: () => setPending(null),
  };

  return (
    <div className="rail__group">
      {persistence.savedLayoutSlots.map((slot) => (
        <SlotButton
          key={slot.id}
          label={texts.savedLayoutSlot(slot.slotNumber)}
          active={slot.id === persistence.activeSavedLayoutId}
          disabled={isBusy}
          onClick={() => run(persistence.applySavedLayoutSlot(slot.id))}
          onContextMenu={(event) => {
            // The browser's own menu is suppressed even while busy, when no menu of ours opens in
            // its place. Otherwise the pointer's position is kept with the slot, to serve as the
            // menu's anchor.
            event.preventDefault();
            if (!isBusy) setMenu({ slot, x: event.clientX, y: event.clientY });
          }}
        >
          {slot.slotNumber}
        </SlotButton>
      ))}
      {persistence.canSaveCurrentLayoutSlot && (
        <IconButton
          icon={Plus}
          label={texts.saveCurrentLayout}
          disabled={isBusy}
          onClick={() => setPending('save')}
        />
      )}
      {menu && (
        <Menu
          anchor={menu}
          gap={2}
          maxHeight={160}
          aria-label={texts.savedLayoutSlot(menu.slot.slotNumber)}
          onClose={() => setMenu(null)}
        >
          <MenuItem danger onSelect={() => setPending(menu.slot)}>
            {common.delete}
          </MenuItem>
        </Menu>
      )}
      {pending === 'save' && (
        <ConfirmDialog
          {...question}
          title={texts.saveCurrentLayoutTitle}
          message={texts.saveCurrentLayoutMessage}
          confirmText={common.save}
          onConfirm={() => run(persistence.saveCurrentLayoutSlot())}
        />
      )}
      {pending && pending !== 'save' && (
        <ConfirmDialog
          {...question}
          danger
          title={texts.deleteSavedLayoutTitle}
          message={texts.deleteSavedLayoutMessage(pending.slotNumber)}
          confirmText={common.delete}
          onConfirm={() => run(persistence.deleteSavedLayoutSlot(pending.id))}
        />
      )}
    </div>
  );
});
