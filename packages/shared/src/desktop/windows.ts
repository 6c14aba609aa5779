export interface ContextMenuRequest {
  /** Chosen by the asking view: every view of the window hears every answer. */
  id: string;
  canCopy: boolean;
  canPaste: boolean;
  canRename?: boolean;
}

export interface ContextMenuAction {
  id: string;
  action: 'copy' | 'paste' | 'rename';
}

export interface WindowRequests {
  'windowing:openDetached'(detachedStateToken: string, sourceClientId: string): { ok: true };
  'window:minimize'(): void;
  /** Restores a window that is maximised. */
  'window:maximize'(): void;
  'window:close'(): void;
  /** Answers at once; the user's choice, if there is one, follows as a push. */
  'ui:showContextMenu'(request: ContextMenuRequest): void;
}

export interface WindowPushes {
  'windowing:mainWindowClosing': undefined;
  /** The user closes the window, and its page has kept it open. */
  'windowing:closeAsked': undefined;
  /** The host has been told to end, and nobody can keep what runs in its tabs. */
  'windowing:hostEnding': undefined;
  'ui:contextMenuAction': ContextMenuAction;
}

export const WINDOW_GROUPS = {
  windowing: {
    openDetached: 'windowing:openDetached',
    onMainWindowClosing: 'windowing:mainWindowClosing',
    onCloseAsked: 'windowing:closeAsked',
    onHostEnding: 'windowing:hostEnding',
  },
  windowControls: { minimize: 'window:minimize', maximize: 'window:maximize', close: 'window:close' },
  ui: { showContextMenu: 'ui:showContextMenu', onContextMenuAction: 'ui:contextMenuAction' },
} as const;
