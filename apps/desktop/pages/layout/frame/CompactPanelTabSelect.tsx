/*
 * Shows a panel's tabs as one face with a count button, and a menu with a row for each tab. The
 * face stands for the active tab and can be dragged like a tab of the strip, as can the rows.
 * Drags that begin on either are noted in one ref, which the clicks that open the menu or choose a
 * tab look at before they act. Whether the menu is open is kept here, while the choice belongs to
 * the caller and changes through `onChange`.
 */
import { Layers } from 'lucide-react';
import { useRef, useState } from 'react';
import { Menu } from '../../shell/kit/Menu.tsx';
import { COMPACT_TAB_MENU_CLASS, tabAttributes, tabBarAttributes } from './dragAttributes.ts';
import { type TabChoiceProps, TabCloseButton, TabFace } from './PanelTab.tsx';

/** A click this soon after a drag began is the end of that gesture. */
const DRAG_CLICK_GUARD_MS = 180;

/** The tabs of a narrow panel: the active one, and a menu of all. */
export function CompactPanelTabSelect(props: TabChoiceProps) {
  const { panelId, panelKind, label, options, value, onChange, onClose, closeTitle } = props;
  const trigger = useRef<HTMLDivElement>(null);
  // With -Infinity the time since the last drag is infinite, so clicks pass until a drag has
  // begun. A ref suffices, as nothing drawn depends on it.
  const lastDragStart = useRef(-Infinity);
  const [isOpen, setOpen] = useState(false);
  const active = options.find((tab) => tab.value === value);
  const hasChoice = options.length > 1;
  // Closing tabs can leave one or none while the menu is open. This comes before the early return,
  // so that an emptied panel does not reopen its menu when tabs come back. The `isOpen` check
  // keeps the state change during rendering from repeating.
  if (isOpen && !hasChoice) setOpen(false);
  if (!active) return null;

  const noteDragStart = () => {
    lastDragStart.current = performance.now();
  };
  // The time is compared at the click, not when the handler is made: after a drag begun at 1000
  // ms, a click at 1100 is dropped and one at 1180 acts.
  const unlessDragged = (act: () => void) => () => {
    if (performance.now() - lastDragStart.current >= DRAG_CLICK_GUARD_MS) act();
  };
  const opener = {
    onClick: unlessDragged(() => setOpen(!isOpen)),
    ...(hasChoice && ({ 'aria-haspopup': 'menu', 'aria-expanded': isOpen } as const)),
  };
  const stackLabel = `${options.length} stacked tabs`;

  return (
    <div className="panel-tabs panel-tabs--compact" {...tabBarAttributes(panelId, panelKind)}>
      <div
        ref={trigger}
        role="none"
        className="panel-tab"
        data-active
        {...tabAttributes(panelId, panelKind, active.value)}
        onDragStart={() => {
          noteDragStart();
          // Only a drag of the face closes the menu. One that begins in a row leaves it open,
          // since the other rows are places to drop on.
          setOpen(false);
        }}
      >
        <button
          type="button"
          className="panel-tab__stack tabular"
          title={stackLabel}
          aria-label={stackLabel}
          disabled={!hasChoice}
          {...opener}
        >
          <Layers />
          {options.length}
        </button>
        <button type="button" className="panel-tab__widest" {...opener}>
          {options.map((tab) => (
            <span key={tab.value} className="panel-tab__face" aria-hidden={tab !== active}>
              <TabFace tab={tab} />
            </span>
          ))}
        </button>
        {onClose && <TabCloseButton label={closeTitle} onClose={() => onClose(active.value)} />}
      </div>
      {isOpen && (
        <Menu
          anchor={trigger}
          gap={1}
          maxHeight={320}
          aria-label={label}
          className={COMPACT_TAB_MENU_CLASS}
          data-layout-tab-kind={panelKind}
          onClose={() => setOpen(false)}
          onDragStart={noteDragStart}
        >
          {options.map((tab) => (
            <div
              key={tab.value}
              className="panel-tab-row"
              data-layout-tab-menu-item
              {...tabAttributes(panelId, panelKind, tab.value)}
            >
              <button
                type="button"
                role="menuitemradio"
                aria-checked={tab === active}
                className="panel-tab__face"
                onClick={unlessDragged(() => {
                  setOpen(false);
                  onChange(tab.value);
                })}
              >
                <TabFace tab={tab} />
              </button>
              {onClose && (
                <TabCloseButton role="menuitem" label={closeTitle} onClose={() => onClose(tab.value)} />
              )}
            </div>
          ))}
        </Menu>
      )}
    </div>
  );
}
