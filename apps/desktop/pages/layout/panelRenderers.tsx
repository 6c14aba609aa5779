/*
 * Maps each kind of panel to the component that draws it. The terminal, file system and monitor
 * renderers first turn the tab ids in their props into records from the store, while the other
 * kinds receive the props unchanged. Those three read the store's lists during render, so they are
 * wrapped in observer to be drawn again when a list changes.
 */
import { observer } from 'mobx-react-lite';
import type { ComponentType } from 'react';
import { ChatPanel } from '../chat/ChatPanel.tsx';
import { FileEditorPanel } from '../editor/FileEditorPanel.tsx';
import { FileSystemPanel } from '../filesystem/FileSystemPanel.tsx';
import { MonitorPanel } from '../monitor/MonitorPanel.tsx';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { TerminalPanel } from '../terminal/TerminalPanel.tsx';
import type { PanelRendererProps } from './frame/PanelRendererProps.ts';
import { ListPanel } from './list/ListPanel.tsx';
import type { PanelKind } from './tree/LayoutTree.ts';

/** The records of a panel's tabs in the panel's order; an id without one is left out. */
function boundTabs(tabIds: readonly string[], records: readonly TerminalTab[]): TerminalTab[] {
  // The order comes from tabIds alone, not from the records. A missing id yields an empty array,
  // which flatMap flattens away: with records a and b, the ids b, x, a give b, a.
  const byId = new Map(records.map((tab) => [tab.id, tab]));
  return tabIds.flatMap((id) => byId.get(id) ?? []);
}

function TerminalPanelRenderer(props: PanelRendererProps) {
  return <TerminalPanel {...props} tabs={boundTabs(props.tabIds, props.store.terminalTabs)} />;
}

function FileSystemPanelRenderer(props: PanelRendererProps) {
  return <FileSystemPanel {...props} tabs={boundTabs(props.tabIds, props.store.fileSystemTabs)} />;
}

function MonitorPanelRenderer(props: PanelRendererProps) {
  return <MonitorPanel {...props} tabs={boundTabs(props.tabIds, props.store.monitorTabs)} />;
}

/** The view of each kind of panel. */
export const PANEL_RENDERERS: Record<PanelKind, ComponentType<PanelRendererProps>> = {
  terminal: observer(TerminalPanelRenderer),
  chat: ChatPanel,
  filesystem: observer(FileSystemPanelRenderer),
  fileEditor: FileEditorPanel,
  monitor: observer(MonitorPanelRenderer),
  listPanel: ListPanel,
};
