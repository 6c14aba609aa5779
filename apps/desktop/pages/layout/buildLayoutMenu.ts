/*
 * Builds the menu for a layout panel as groups of items, each with a label key, an enabled flag
 * and a closure that acts when run. Panel kind, tab list and enabled flags are read while the list
 * is built, and the closures keep the ids of that moment. Without a targeted tab there is one
 * group about the panel; with one, groups for closing, splitting and the panel follow, headed by a
 * terminal group when the kind is terminal.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { requestTerminalRename } from '../terminal/runtime/terminalRename.ts';
import { toSplitPlacement } from './tree/dropDirection.ts';
import { isClosableKind, type OpenLayoutMenu, type WorkspaceActions } from './WorkspaceActions.ts';

const log = logger('Workspace');

const SPLIT_ACTIONS = [
  { labelKey: 'splitUp', direction: 'top' },
  { labelKey: 'splitDown', direction: 'bottom' },
  { labelKey: 'splitLeft', direction: 'left' },
  { labelKey: 'splitRight', direction: 'right' },
] as const;

type CloseLabelKey = 'closeTab' | 'closeOtherTabs' | 'closeAllTabs';

interface LayoutMenuItem {
  labelKey:
    | (typeof SPLIT_ACTIONS)[number]['labelKey']
    | CloseLabelKey
    | 'closePanel'
    | 'reconnectTab'
    | 'rename';
  danger?: boolean;
  enabled: boolean;
  run(): void;
}

/** The items of the layout menu, in the groups that rules part; none for a panel that is gone. */
export function buildLayoutMenu(
  store: AppStore,
  actions: WorkspaceActions,
  { panelId, targetTabId: tabId, offersReconnect }: OpenLayoutMenu,
): LayoutMenuItem[][] {
  const { layout } = store;
  const kind = layout.getPanelKindById(panelId);
  if (!kind) return [];
  const tabIds = layout.getPanelTabIds(panelId);
  // The id list is also the condition: an empty one disables the item. With tabs a, b, c and b
  // targeted, closeOtherTabs gets [a, c]; with b alone it gets [] and is greyed out.
  const closing = (labelKey: CloseLabelKey, ids: readonly string[]): LayoutMenuItem => ({
    labelKey,
    danger: true,
    enabled: isClosableKind(kind) && ids.length > 0,
    run: () => actions.requestCloseTabsByKind(kind, ids),
  });
  const closeAll = closing('closeAllTabs', tabIds);
  const closePanel: LayoutMenuItem = {
    labelKey: 'closePanel',
    danger: true,
    enabled: layout.canRemovePanel(panelId),
    run: () => actions.requestClosePanel(panelId),
  };
  if (!tabId) return [isClosableKind(kind) ? [closePanel, closeAll] : [closePanel]];

  // When the targeted tab is not in this panel, the items about it are disabled, while closeAll
  // and closePanel still follow the panel's own state.
  const isHere = tabIds.includes(tabId);
  const reconnect: LayoutMenuItem = {
    labelKey: 'reconnectTab',
    enabled: isHere,
    run: () => log.inBackground('Reconnecting a tab', store.reconnectTerminal(tabId)),
  };
  const rename: LayoutMenuItem = {
    labelKey: 'rename',
    enabled: isHere,
    // The title is looked up on run, not on build, so the rename starts from the current one.
    run: () =>
      requestTerminalRename({ terminalId: tabId, currentTitle: store.getTerminalTab(tabId)?.title ?? '' }),
  };
  return [
    ...(kind === 'terminal' ? [offersReconnect ? [reconnect, rename] : [rename]] : []),
    [
      closing('closeTab', isHere ? [tabId] : []),
      closing('closeOtherTabs', isHere ? tabIds.filter((id) => id !== tabId) : []),
      closeAll,
    ],
    SPLIT_ACTIONS.map(({ labelKey, direction }) => ({
      labelKey,
      // The only tab would leave an empty panel behind, which goes at once.
      enabled:
        isHere && tabIds.length > 1 && layout.canSplitPanel(panelId, kind, toSplitPlacement(direction)),
      run: () => layout.commitTabDrop({ tabId, kind, sourcePanelId: panelId }, { panelId, direction }),
    })),
    [closePanel],
  ];
}
