import type { PanelTabBinding } from '../tree/LayoutTree.ts';

export interface ListPanelRowSource {
  id: string;
  /** Rows are ordered by it, the largest first; of equal ones the later source comes first. */
  updatedAt: number;
}

export interface ListPanelRow {
  id: string;
  /** The panel that shows the tab, and its place among the panels of the kind. */
  host: { panelId: string; panelIndex: number } | null;
  active: boolean;
}

interface ListPanelInput {
  sources: readonly ListPanelRowSource[];
  visibleTabIds: readonly string[];
  /** The panels of the kind, in panel order. */
  panels: readonly (PanelTabBinding & { panelId: string })[];
  globalActiveTabId: string | null;
}

export function buildListPanelRows({
  sources,
  visibleTabIds,
  panels,
  globalActiveTabId,
}: ListPanelInput): ListPanelRow[] {
  const visible = new Set(visibleTabIds);
  const panelIndexOfTab = new Map(
    panels.flatMap(({ tabIds }, index) => tabIds.map((id) => [id, index] as const)).reverse(),
  );
  return sources
    .filter(({ id }) => visible.has(id))
    .sort((a, b) => a.updatedAt - b.updatedAt)
    .reverse()
    .map(({ id }) => {
      const panelIndex = panelIndexOfTab.get(id);
      if (panelIndex === undefined) return { id, host: null, active: id === globalActiveTabId };
      const { panelId, activeTabId } = panels[panelIndex];
      return { id, host: { panelId, panelIndex }, active: id === activeTabId };
    });
}
