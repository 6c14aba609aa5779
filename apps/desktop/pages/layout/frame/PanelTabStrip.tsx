import { type KeyboardEvent, useEffect, useRef } from 'react';
import { tabAttributes, tabBarAttributes } from './dragAttributes.ts';
import { type TabChoiceProps, TabCloseButton, TabFace } from './PanelTab.tsx';

/** Tabs side by side. Tab reaches the active one and its close button; the arrows go on to the others. */
export function PanelTabStrip(props: TabChoiceProps) {
  const { panelId, panelKind, label, options, value, onChange, onClose, closeTitle } = props;
  const strip = useRef<HTMLDivElement>(null);
  // The active tab stays in sight, also while the panel narrows or the names of chats come in, until the user looks for
  // another one. An observer reports once as it starts.
  useEffect(() => {
    const element = strip.current!;
    if (!value) return;
    const sizes = new ResizeObserver(() =>
      element.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
    );
    for (const sized of [element, ...element.children]) sizes.observe(sized);
    const letGo = () => sizes.disconnect();
    element.addEventListener('wheel', letGo, { passive: true });
    return () => {
      letGo();
      element.removeEventListener('wheel', letGo);
    };
  }, [value]);
  return (
    <div
      ref={strip}
      role="toolbar"
      aria-label={label}
      className="panel-tabs"
      {...tabBarAttributes(panelId, panelKind)}
      onKeyDown={moveFocus}
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}
      // Behind a closed tab the next one comes under the pointer. A strip that gets shorter would bring another one there.
      onMouseEnter={({ currentTarget: { style, scrollWidth } }) =>
        style.setProperty('--kept-width', `${scrollWidth}px`)
      }
      onMouseLeave={({ currentTarget: { style } }) => style.removeProperty('--kept-width')}
    >
      {options.map((tab, index) => {
        const isActive = tab.value === value;
        const tabIndex = isActive ? 0 : -1;
        return (
          <div
            key={tab.value}
            className="panel-tab"
            data-active={isActive || undefined}
            data-layout-tab-index={index}
            {...tabAttributes(panelId, panelKind, tab.value)}
          >
            <button
              type="button"
              className="panel-tab__face"
              aria-current={isActive}
              tabIndex={tabIndex}
              onClick={() => onChange(tab.value)}
            >
              <TabFace tab={tab} />
            </button>
            {onClose && (
              <TabCloseButton label={closeTitle} tabIndex={tabIndex} onClose={() => onClose(tab.value)} />
            )}
          </div>
        );
      })}
    </div>
  );
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const faces = [...event.currentTarget.querySelectorAll<HTMLElement>('.panel-tab__face')];
  const current = faces.findIndex((face) => face.parentElement?.contains(event.target as Node));
  const next = { ArrowRight: (current + 1) % faces.length, ArrowLeft: current - 1, Home: 0, End: -1 }[
    event.key
  ];
  if (next === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  faces.at(next)?.focus();
}
