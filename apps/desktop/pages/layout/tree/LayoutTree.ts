import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { sum } from '@tovrel/shared/util/statistics.ts';

/** The kinds of panel, in the order of the rail. */
export const PANEL_KIND_ORDER = [
  'chat',
  'terminal',
  'filesystem',
  'fileEditor',
  'monitor',
  'listPanel',
] as const;
export type PanelKind = (typeof PANEL_KIND_ORDER)[number];

export interface PanelKindMeta {
  category: 'normal' | 'special';
  supportsTabs: boolean;
  maxPanels?: number;
}

const KINDS = {
  chat: { category: 'normal', supportsTabs: true },
  terminal: { category: 'normal', supportsTabs: true },
  filesystem: { category: 'normal', supportsTabs: true },
  fileEditor: { category: 'special', supportsTabs: false, maxPanels: 1 },
  monitor: { category: 'normal', supportsTabs: true },
  listPanel: { category: 'normal', supportsTabs: false, maxPanels: 1 },
} as const satisfies Record<PanelKind, PanelKindMeta>;

export const PANEL_KIND_META_REGISTRY: Readonly<Record<PanelKind, PanelKindMeta>> = KINDS;

/** The kinds of panel that hold tabs. A terminal tab has the same id in all but the chat's. */
export type TabKind = {
  [Kind in PanelKind]: (typeof KINDS)[Kind]['supportsTabs'] extends true ? Kind : never;
}[PanelKind];

export const LAYOUT_V2_SCHEMA_VERSION = 2;
export const MAX_LAYOUT_PANELS = 32;
export const MAX_LAYOUT_SPLIT_CHILDREN = 5;

/** "horizontal" puts children side by side, "vertical" above each other. */
export type SplitDirection = 'horizontal' | 'vertical';
export type SplitPosition = 'before' | 'after';

export interface Panel {
  readonly id: string;
  readonly kind: PanelKind;
}

/** The node id names a place in the tree; the panel id names the panel, wherever it goes. */
export interface PanelNode {
  readonly type: 'panel';
  readonly id: string;
  readonly panel: Panel;
}

export interface SplitNode {
  readonly type: 'split';
  readonly id: string;
  readonly direction: SplitDirection;
  /** At least two. */
  readonly children: readonly LayoutNode[];
  /** Each child's share in percent; together 100. */
  readonly sizes: readonly number[];
}

export type LayoutNode = PanelNode | SplitNode;

/** The tabs that a panel shows, in their order. */
export interface PanelTabBinding {
  readonly tabIds: readonly string[];
  readonly activeTabId?: string;
}

/** By panel id. */
export type PanelTabs = Readonly<Record<string, PanelTabBinding>>;

/**
 * The panels of one window. A tree is never edited: a change makes a new one that shares all it did not touch, so
 * views tell by identity what they need not redraw.
 */
export interface LayoutTree {
  readonly schemaVersion: number;
  readonly root: LayoutNode;
  readonly focusedPanelId?: string;
  readonly panelTabs?: PanelTabs;
}

export function isPanelKind(value: unknown): value is PanelKind {
  return PANEL_KIND_ORDER.some((kind) => kind === value);
}

export function supportsTabs(kind: PanelKind): kind is TabKind {
  return PANEL_KIND_META_REGISTRY[kind].supportsTabs;
}

export function makeLayoutId(prefix: string): string {
  return `${prefix}-${crypto.randomUUID()}`;
}

export function makePanelId(kind: PanelKind): string {
  return makeLayoutId(`panel-${kind}`);
}

export function createPanelNode(kind: PanelKind, panelId = makePanelId(kind)): PanelNode {
  return { type: 'panel', id: makeLayoutId('node'), panel: { id: panelId, kind } };
}

/** A split whose children share it equally unless usable `sizes` are given. */
export function createSplitNode(
  direction: SplitDirection,
  children: LayoutNode[],
  sizes?: unknown,
): SplitNode {
  const id = makeLayoutId('node');
  return { type: 'split', id, direction, children, sizes: normalizeSizes(sizes, children.length) };
}

/** `count` shares that sum to 100: in the proportions of `sizes` where those can be used, else equal. */
export function normalizeSizes(sizes: unknown, count: number): number[] {
  const given: unknown[] = Array.isArray(sizes) && sizes.length === count ? sizes : [];
  const shares = given.map((size) =>
    typeof size === 'number' && Number.isFinite(size) && size > 0 ? size : 0,
  );
  const total = sum(shares);
  if (total <= 0) return Array.from({ length: count }, () => 100 / count);
  return shares.map((share) => (share / total) * 100);
}

/** The panel nodes in panel order: depth first, left to right and top to bottom. */
export function listPanels(tree: LayoutTree): PanelNode[] {
  return walkPanels(tree.root, []);
}

function walkPanels(node: LayoutNode, collector: PanelNode[]): PanelNode[] {
  if (node.type === 'panel') collector.push(node);
  else for (const child of node.children) walkPanels(child, collector);
  return collector;
}

export function getPanelCount(tree: LayoutTree): number {
  return listPanels(tree).length;
}

export function getFirstPanelId(tree: LayoutTree): string {
  return listPanels(tree)[0].panel.id;
}

export function listPanelIdsOfKind(tree: LayoutTree, kind: PanelKind): string[] {
  return listPanels(tree).flatMap(({ panel }) => (panel.kind === kind ? [panel.id] : []));
}

/** Without empty entries and repeats. */
export function unique(items: readonly string[]): string[] {
  return [...new Set(items)].filter(Boolean);
}

/** A binding whose active tab is the wished one when it holds that tab, else its first. */
export function bindTabs(tabIds: readonly string[], wishedTabId?: unknown): PanelTabBinding {
  const activeTabId = tabIds.find((id) => id === wishedTabId) ?? tabIds.at(0);
  return activeTabId ? { tabIds, activeTabId } : { tabIds };
}

/** A binding that came from another window. */
export function normalizePanelTabBinding(value: unknown): PanelTabBinding | undefined {
  if (!isPlainObject(value)) return undefined;
  const given: unknown[] = Array.isArray(value.tabIds) ? value.tabIds : [];
  const tabIds = given.filter((id): id is string => typeof id === 'string' && id.trim() !== '');
  return bindTabs(tabIds, value.activeTabId);
}
