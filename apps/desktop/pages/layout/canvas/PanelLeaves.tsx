import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type SyntheticEvent,
  useEffect,
  useMemo,
  useRef,
} from 'react';
import { ErrorBoundary, type Failure } from '../../shell/kit/ErrorBoundary.tsx';
import { settleKeys } from '../../shell/kit/settleKeys.ts';
import { ViewFailure } from '../../shell/ViewFailure.tsx';
import { panelAttributes } from '../frame/dragAttributes.ts';
import { PanelHeader } from '../frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../frame/PanelRendererProps.ts';
import { panelKindLabel } from '../frame/panelKindLabel.ts';
import { PANEL_RENDERERS } from '../panelRenderers.tsx';
import type { TabStep } from '../store/LayoutStore.ts';
import { snapToPixels } from '../tree/geometry.ts';
import { type Panel, supportsTabs } from '../tree/LayoutTree.ts';
import type { Workspace } from '../Workspace.ts';
import './canvas.css';

/** Held with Ctrl; Shift takes the tab along. A program in a terminal never sees them, as in every other terminal. */
const TAB_STEPS: Partial<Record<string, TabStep>> = { PageUp: -1, PageDown: 1 };

interface LeafProps extends Panel {
  workspace: Workspace;
}

/**
 * The panels lie side by side in one element, each placed by the store's geometry. So the shape of the tree never
 * reaches React, and a view lives through every split, move and swap.
 */
export const PanelLeaves = observer(function PanelLeaves({ workspace }: { workspace: Workspace }) {
  const { panels } = workspace.store.layout;
  const drawn = useRef<readonly Panel[]>([]);
  drawn.current = keepingOrder(drawn.current, panels);
  return (
    <div className="panel-leaves">
      {drawn.current.map(({ id, kind }) => (
        <PanelLeaf key={id} id={id} kind={kind} workspace={workspace} />
      ))}
    </div>
  );
});

/** An element that is moved in the document loses its scroll positions: panels that stay keep their order there. */
function keepingOrder(drawn: readonly Panel[], panels: readonly Panel[]): Panel[] {
  const staying = drawn.flatMap(({ id }) => panels.find((panel) => panel.id === id) ?? []);
  const queue = [...staying];
  return panels.map((panel) => (staying.includes(panel) ? queue.shift()! : panel));
}

const PanelLeaf = observer(function PanelLeaf({ id, kind, workspace }: LeafProps) {
  const { layout } = workspace.store;
  const rect = layout.getPanelRect(id);
  const isFocused = layout.focusedPanelId === id;
  const leaf = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { activeElement } = document;
    // Where nothing has the keys, the panel may have come to this because another one was taken away.
    if (isFocused && activeElement !== document.body && !leaf.current?.contains(activeElement)) settleKeys();
  }, [isFocused]);
  // A view that is mounted before the canvas is measured would start its shell at a size of nothing.
  if (!rect) return null;
  const { left, top, width, height } = snapToPixels(rect);
  const { dragged } = layout.drag;
  const readingOrder = layout.panels.findIndex((panel) => panel.id === id);
  // React also hands over what happens in a dialog that one of the panel's views has opened, for whichever panel.
  const takeFocus = ({ target }: SyntheticEvent) => {
    if (leaf.current!.contains(target as Node)) layout.setFocusedPanel(id);
  };
  const turnToTab = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey, shiftKey, target } = event;
    const step = TAB_STEPS[key];
    if (!step || !ctrlKey || altKey || metaKey || !supportsTabs(kind)) return;
    if (!leaf.current!.contains(target as Node)) return;
    event.preventDefault();
    event.stopPropagation();
    if (shiftKey) layout.moveShownTab(id, step);
    else layout.showNeighbourTab(id, step);
  };
  return (
    <div
      ref={leaf}
      role="none"
      className="panel-leaf"
      style={{ left, top, width, height, readingOrder } as CSSProperties}
      data-focused={isFocused || undefined}
      data-dragged={(dragged?.type === 'panel' && dragged.panelId === id) || undefined}
      {...panelAttributes(id, kind)}
      onMouseDownCapture={takeFocus}
      onFocusCapture={takeFocus}
      onKeyDownCapture={turnToTab}
      onDropCapture={takeFocus}
    >
      <PanelView id={id} kind={kind} workspace={workspace} />
    </div>
  );
});

/** Redrawn only when the panel's own tabs change. */
const PanelView = observer(function PanelView({ id, kind, workspace }: LeafProps) {
  const { store } = workspace;
  const callbacks = useMemo(() => callbacksOf(workspace, { id, kind }), [workspace, id, kind]);
  const tabIds = computed(() => workspace.actions.getShownTabs(id).tabIds).get();
  const activeTabId = computed(() => workspace.actions.getShownTabs(id).activeTabId ?? null).get();
  const Renderer = PANEL_RENDERERS[kind];
  const props = { store, panelId: id, tabIds, activeTabId, ...callbacks };
  // With its header, a panel that has failed can still be moved and closed.
  const fallback = (failure: Failure) => (
    <>
      <PanelHeader {...props} kind={kind}>
        {panelKindLabel(store.i18n.t, kind)}
      </PanelHeader>
      <ViewFailure store={store} {...failure} />
    </>
  );
  return (
    <ErrorBoundary fallback={fallback}>
      <Renderer {...props} />
    </ErrorBoundary>
  );
});

function callbacksOf({ store, actions, windows }: Workspace, { id: panelId, kind }: Panel) {
  return {
    onSelectTab: (tabId) => store.layout.setPanelActiveTab(panelId, tabId),
    isClosing: (tabId) => actions.closingIds.includes(tabId),
    onRequestCloseTabs: (tabIds) => actions.requestCloseTabsByKind(kind, tabIds),
    onRequestCloseTabsByKind: actions.requestCloseTabsByKind,
    onRequestOpenTabInDetachedWindow: (tab) => windows.requestDetachTabToWindow(tab),
    onLayoutHeaderContextMenu(event) {
      event.preventDefault();
      const tab = (event.target as Element).closest<HTMLElement>('[data-layout-tab-id]')?.dataset;
      const targetTabId = (tab?.layoutTabPanelId === panelId && tab.layoutTabId) || null;
      actions.setLayoutMenu({ panelId, targetTabId, ...pointOf(event) });
    },
  } satisfies Partial<PanelRendererProps>;
}

/** A click that a key made has no place of its own. */
function pointOf({ type, detail, clientX, clientY, currentTarget }: MouseEvent) {
  if (type !== 'click' || detail > 0) return { x: clientX, y: clientY };
  const { left, bottom } = currentTarget.getBoundingClientRect();
  return { x: left, y: bottom };
}
