import { asList } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import {
  createPanelNode,
  createSplitNode,
  isPanelKind,
  LAYOUT_V2_SCHEMA_VERSION,
  type LayoutNode,
  type LayoutTree,
  listPanels,
  makeLayoutId,
  makePanelId,
  normalizeSizes,
  type PanelKind,
  type PanelTabBinding,
  type PanelTabs,
} from './LayoutTree.ts';

const DEFAULT_PANEL_ORDER: PanelKind[] = ['listPanel', 'chat', 'terminal'];
const DEFAULT_PANEL_SIZES = [18, 41, 41];

/** The older form of a layout, which is stored beside every tree: two panels side by side. */
export interface LegacyLayoutProjection {
  panelOrder: PanelKind[];
  panelSizes: number[];
}

/** The tree of a stored layout entry, whatever state that is in: a window always gets one. */
export function buildLayoutTree(layout?: {
  v2?: unknown;
  panelOrder?: unknown;
  panelSizes?: unknown;
}): LayoutTree {
  return (
    parsePersistedLayoutV2(layout?.v2) ?? {
      schemaVersion: LAYOUT_V2_SCHEMA_VERSION,
      root: createLegacyRoot(layout?.panelOrder, layout?.panelSizes),
    }
  );
}

/** Repairs what can be repaired; null when no panel is left. Limits are not tested here. */
export function parsePersistedLayoutV2(raw: unknown): LayoutTree | null {
  const stored = asRecord(raw);
  const root = ensureNodeShape(stored.root);
  if (!root) return null;
  const panelTabs = parsePanelTabs(stored.panelTabs);
  return {
    schemaVersion: LAYOUT_V2_SCHEMA_VERSION,
    root,
    ...(typeof stored.focusedPanelId === 'string' && { focusedPanelId: stored.focusedPanelId }),
    ...(Object.keys(panelTabs).length > 0 && { panelTabs }),
  };
}

/** `type` alone decides: settings that were merged key by key can hold the fields of both variants on one node. */
function ensureNodeShape(value: unknown): LayoutNode | null {
  const node = asRecord(value);
  const id = isName(node.id) ? node.id : makeLayoutId('node');
  if (node.type === 'panel') {
    const { id: panelId, kind } = asRecord(node.panel);
    if (!isPanelKind(kind)) return null;
    return { type: 'panel', id, panel: { id: isName(panelId) ? panelId : makePanelId(kind), kind } };
  }
  const { direction } = node;
  if (node.type !== 'split' || (direction !== 'horizontal' && direction !== 'vertical')) return null;
  const children = asList(node.children).flatMap((child) => ensureNodeShape(child) ?? []);
  if (children.length < 2) return children.at(0) ?? null;
  return { type: 'split', id, direction, children, sizes: normalizeSizes(node.sizes, children.length) };
}

function parsePanelTabs(value: unknown): PanelTabs {
  const entries = Object.entries(asRecord(value)).flatMap(
    ([panelId, stored]): [string, PanelTabBinding][] => {
      if (!isPlainObject(stored)) return [];
      const { tabIds, activeTabId } = stored;
      return [
        [panelId, { tabIds: asList(tabIds).filter(isName), ...(isName(activeTabId) && { activeTabId }) }],
      ];
    },
  );
  return Object.fromEntries(entries);
}

function createLegacyRoot(order: unknown, sizes: unknown): LayoutNode {
  const named = asList(order).map(normalizeLegacyPanelKind);
  const isExplicit = named.length > 0;
  const panels = (isExplicit ? named : DEFAULT_PANEL_ORDER).map((kind) => createPanelNode(kind));
  if (panels.length === 1) return panels[0];
  return createSplitNode('horizontal', panels, isExplicit ? sizes : DEFAULT_PANEL_SIZES);
}

/** The older form knew no monitor. */
function normalizeLegacyPanelKind(name: unknown): PanelKind {
  return isPanelKind(name) && name !== 'monitor' ? name : 'terminal';
}

export function deriveLegacyLayoutSnapshot(tree: LayoutTree): LegacyLayoutProjection {
  const [first, second] = listPanels(tree).map(({ panel }) => panel.kind);
  const { root } = tree;
  const sizes = root.type === 'split' && root.direction === 'horizontal' ? root.sizes.slice(0, 2) : [];
  return {
    panelOrder: [first, second ?? (first === 'chat' ? 'terminal' : 'chat')],
    panelSizes: normalizeSizes(sizes, 2),
  };
}

export function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
