import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { reaction } from 'mobx';
import {
  createPanelNode,
  LAYOUT_V2_SCHEMA_VERSION,
  type LayoutTree,
  makeLayoutId,
  type PanelKind,
  type PanelTabBinding,
} from '../../layout/tree/LayoutTree.ts';
import { type FileEditorSnapshot, normalizeFileEditorSnapshot } from '../editor/fileEditorSnapshot.ts';
import { orLogged } from '../storeLog.ts';
import {
  normalizeWindowingTerminalTabSnapshots,
  type WindowingTerminalTabSnapshot,
} from './terminalTabSnapshots.ts';
import { keyOf, parseStoredJson, sharedStore, type TextStore, windowStore } from './textStores.ts';

const DETACHED_STATE_KEY_PREFIX = 'korvash.detachedState.';
const DETACHED_STATE_SESSION_KEY_PREFIX = 'korvash.detachedStateSession.';

/** What a detached window starts from. */
export interface DetachedWindowState {
  sourceClientId: string;
  /** Not checked here: the layout store validates every tree that it takes. */
  layoutTree: object;
  /** Milliseconds since the epoch. */
  createdAt: number;
  fileEditorSnapshot?: FileEditorSnapshot;
  terminalTabs?: WindowingTerminalTabSnapshot[];
}

/** A layout of one focused panel. */
export function buildDetachedLayoutTree(kind: PanelKind, binding?: PanelTabBinding): LayoutTree {
  const root = createPanelNode(kind);
  const { id } = root.panel;
  return {
    schemaVersion: LAYOUT_V2_SCHEMA_VERSION,
    root,
    focusedPanelId: id,
    ...(binding && { panelTabs: { [id]: binding } }),
  };
}

/**
 * Leaves the state where the new window will find it, and asks the host for the window. True when it opened, with all that
 * `editorNow` has answered until then.
 */
export async function openDetachedWindowState(
  state: DetachedWindowState,
  editorNow?: () => FileEditorSnapshot,
): Promise<boolean> {
  const sourceClientId = state.sourceClientId.trim();
  const token = `detached-${makeLayoutId('state')}`;
  if (!sourceClientId || !stashDetachedWindowState(token, state)) return false;
  let isComplete = true;
  const stopFollowing =
    editorNow &&
    reaction(editorNow, (fileEditorSnapshot) => {
      const isUnread = sharedStore.get(DETACHED_STATE_KEY_PREFIX + token) !== null;
      isComplete = isUnread && stashDetachedWindowState(token, { ...state, fileEditorSnapshot });
    });
  const answer = await orLogged('Failed to open a detached window', () =>
    korvash.windowing.openDetached(token, sourceClientId),
  );
  stopFollowing?.();
  if (!answer?.ok) clearDetachedWindowState(token);
  return answer?.ok === true && isComplete;
}

/** The first read moves the state from the shared store into the window's own, where a reload finds it. */
export function readDetachedWindowState(token: string): DetachedWindowState | null {
  const ownKey = keyOf(DETACHED_STATE_SESSION_KEY_PREFIX, token);
  const sharedKey = keyOf(DETACHED_STATE_KEY_PREFIX, token);
  if (!ownKey || !sharedKey) return null;
  const own = readCopy(windowStore, ownKey);
  if (own) return own;
  const handed = readCopy(sharedStore, sharedKey);
  if (handed && syncDetachedWindowState(token, handed)) sharedStore.remove(sharedKey);
  return handed;
}

/** Asked before the first read, this tells a reload from a new window. */
export function hasOwnDetachedWindowState(token: string): boolean {
  return windowStore.get(DETACHED_STATE_SESSION_KEY_PREFIX + token) !== null;
}

/** Keeps the window's own copy current, for its next reload. */
export function syncDetachedWindowState(token: string, state: DetachedWindowState): boolean {
  const key = keyOf(DETACHED_STATE_SESSION_KEY_PREFIX, token);
  return key !== null && windowStore.set(key, JSON.stringify(state));
}

function stashDetachedWindowState(token: string, state: DetachedWindowState): boolean {
  return sharedStore.set(DETACHED_STATE_KEY_PREFIX + token, JSON.stringify(state));
}

function clearDetachedWindowState(token: string): void {
  sharedStore.remove(DETACHED_STATE_KEY_PREFIX + token);
  windowStore.remove(DETACHED_STATE_SESSION_KEY_PREFIX + token);
}

function readCopy(store: TextStore, key: string): DetachedWindowState | null {
  const state = parseDetachedWindowState(store.get(key));
  if (!state) store.remove(key);
  return state;
}

function parseDetachedWindowState(text: string | null): DetachedWindowState | null {
  const given = asRecord(parseStoredJson(text));
  const sourceClientId = trimmedText(given.sourceClientId);
  if (!sourceClientId || !isPlainObject(given.layoutTree)) return null;
  const fileEditorSnapshot = normalizeFileEditorSnapshot(given.fileEditorSnapshot);
  const terminalTabs = normalizeWindowingTerminalTabSnapshots(given.terminalTabs);
  return {
    sourceClientId,
    layoutTree: given.layoutTree,
    createdAt: Number.isFinite(given.createdAt) ? Number(given.createdAt) : Date.now(),
    ...(fileEditorSnapshot && { fileEditorSnapshot }),
    ...(terminalTabs && { terminalTabs }),
  };
}
