/*
 * Shows the numbered slots of saved agent configurations and carries out saving, applying,
 * overwriting and deleting them. An action that needs a question is first kept as pending; each
 * render derives the dialog's texts and its effect from that and the store's current slots, and
 * the confirmed action goes through one runner. A click on a slot skips the question when some
 * slot is active and goes straight to the runner. One busy flag covers all of these, so that no
 * second action starts while one is under way.
 */
import { MAX_AGENT_SETTING_PROFILES } from '@tovrel/shared/settings/agentSettingSlots.ts';
import { Plus, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '../shell/kit/Menu.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import { SlotButton } from '../shell/kit/SlotButton.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import { showFailureOf } from './showFailureOf.ts';
import './AgentSettingRailControls.css';

/**
 * Holds the slot's id and not the slot, so the question is built from the store's current state.
 * Saving has no id because its slot does not exist yet.
 */
type PendingAction = { kind: 'save' } | { kind: 'apply' | 'overwrite' | 'delete'; id: string };

/** The question before an action and what its answer sets off; none when the action's slot is gone. */
function confirmationOf(store: AppStore, action: PendingAction) {
  const { common, settings: t } = store.i18n.t;
  // The store's method is handed over bare and later called as `perform()`, so it has to work
  // without a receiver.
  if (action.kind === 'save') {
    return {
      title: t.saveCurrentAgentSettingTitle,
      message: t.saveCurrentAgentSettingMessage,
      confirmText: common.save,
      perform: store.saveCurrentAgentSetting,
    };
  }
  const slot = store.agentSettingState.profiles.find(({ id }) => id === action.id);
  // Null tells the component to drop the pending action, for example when the slot was deleted
  // while its question was open.
  if (!slot) return null;
  if (action.kind === 'apply') {
    return {
      title: t.agentSettingSlot(slot.slotNumber),
      message: t.applyAgentSettingMessage,
      confirmText: t.applyAgentSettingConfirm,
      perform: () => store.applyAgentSetting(slot.id),
    };
  }
  // Just overwrite and delete get this far, and whatever is not overwrite is treated as delete. A
  // new kind needs its own branch above, or confirming it would delete the slot.
  return action.kind === 'overwrite'
    ? {
        title: t.overwriteAgentSettingTitle,
        message: t.overwriteAgentSettingMessage(slot.slotNumber),
        confirmText: t.overwriteAgentSettingConfirm,
        perform: () => store.overwriteAgentSetting(slot.id),
      }
    : {
        title: t.deleteAgentSettingTitle,
        message: t.deleteAgentSettingMessage(slot.slotNumber),
        confirmText: common.delete,
        perform: () => store.deleteAgentSetting(slot.id),
      };
}

/** The warnings stand at the end of the navigation, which in a low window lies below its edge. */
function bringIntoSight(box: HTMLElement | null): void {
  // React passes null when the box goes away. Because this function is defined outside the
  // component its identity is stable, so it runs when the box appears and not on each render;
  // "nearest" doesn't scroll if the box is already in view.
  box?.scrollIntoView({ block: 'nearest' });
}

/** The slots that each keep a whole configuration of the agent. A click applies one; its menu has the rest. */
export const AgentSettingRailControls = observer(function AgentSettingRailControls({
  store,
}: {
  store: AppStore;
}) {
  const { common, settings: t } = store.i18n.t;
  const { profiles, activeProfileId } = store.agentSettingState;
  // The slot whose menu is open, and the pointer's position in the window, at which the menu is
  // anchored.
  const [menu, setMenu] = useState<{ id: string; x: number; y: number } | null>(null);
  const [pending, setPending] = useState<PendingAction | null>(null);
  const [isBusy, setBusy] = useState(false);

  // Falsy in two cases: nothing is pending, or the slot is gone. The next check tells them apart.
  const confirmation = pending && confirmationOf(store, pending);
  // Ids recur: left pending, the question would come back for the next profile that is saved into the slot.
  if (pending && !confirmation) setPending(null);

  // Runs one action at a time and holds the busy flag until it has settled.
  const run = async (perform: () => Promise<unknown>) => {
    if (isBusy) return;
    setBusy(true);
    // The pending action is cleared only on success. After a failure the dialog stays open with
    // its question, so the user can try again or cancel. The flag is released after this line,
    // which relies on showFailureOf not passing the rejection on.
    await showFailureOf(perform().then(() => setPending(null)));
    setBusy(false);
  };

  return (
    <>
      <div className="agent-slots">
        {profiles.map(({ id, slotNumber }) => (
          <SlotButton
            key={id}
            label={t.agentSettingSlot(slotNumber)}
            active={id === activeProfileId}
            disabled={isBusy}
            // What is in force goes into the active slot first. Without one it would be gone.
            onClick={() =>
              activeProfileId ? run(() => store.applyAgentSetting(id)) : setPending({ kind: 'apply', id })
            }
            onContextMenu={(event) => {
              // Keeps the browser's own menu away, also while an action is running and no menu of
              // ours opens.
              event.preventDefault();
              if (!isBusy) setMenu({ id, x: event.clientX, y: event.clientY });
            }}
          >
            {slotNumber}
          </SlotButton>
        ))}
        {profiles.length < MAX_AGENT_SETTING_PROFILES && (
          <IconButton
            icon={Plus}
            label={t.saveCurrentAgentSettingDescription}
            disabled={isBusy}
            onClick={() => setPending({ kind: 'save' })}
          />
        )}
      </div>
      {store.agentSettingWarnings.length > 0 && (
        <div ref={bringIntoSight} className="agent-slot-warnings">
          <Notice
            boxed
            tone="warning"
            title={t.agentSettingPartialApplyWarning}
            action={
              <IconButton icon={X} size="xs" label={common.close} onClick={store.clearAgentSettingWarnings} />
            }
          >
            {store.agentSettingWarnings.map((warning) => (
              <p key={warning}>{warning}</p>
            ))}
          </Notice>
        </div>
      )}
      {menu && (
        <Menu anchor={menu} gap={2} maxHeight={160} onClose={() => setMenu(null)}>
          <MenuItem onSelect={() => setPending({ kind: 'overwrite', id: menu.id })}>
            {t.overwriteWithCurrentAgentSetting}
          </MenuItem>
          <MenuSeparator />
          <MenuItem danger onSelect={() => setPending({ kind: 'delete', id: menu.id })}>
            {common.delete}
          </MenuItem>
        </Menu>
      )}
      {confirmation && (
        <ConfirmDialog
          open
          {...confirmation}
          danger={pending.kind !== 'save'}
          loading={isBusy}
          cancelText={common.cancel}
          onConfirm={() => run(confirmation.perform)}
          onCancel={() => setPending(null)}
        />
      )}
    </>
  );
});
