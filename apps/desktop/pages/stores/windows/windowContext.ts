import { windowStore } from './textStores.ts';

const WINDOW_CLIENT_ID_KEY = 'korvash.windowClientId';

/** Who a window is. */
export interface WindowContext {
  role: 'main' | 'detached';
  /** Names the state that a detached window was handed. */
  detachedStateToken: string | null;
  /** The window that asked for this one. */
  sourceClientId: string | null;
  clientId: string;
}

/** Fixed for the life of the page. */
export const WINDOW_CONTEXT = readWindowContext();

export function readWindowContext(): WindowContext {
  const query = new URLSearchParams(globalThis.location?.search);
  return {
    role: query.get('windowRole') === 'detached' ? 'detached' : 'main',
    detachedStateToken: query.get('detachedStateToken')?.trim() || null,
    sourceClientId: query.get('sourceClientId')?.trim() || null,
    clientId: ensureClientId(),
  };
}

/** A reload keeps the id; every new window gets its own. */
function ensureClientId(): string {
  const id = windowStore.get(WINDOW_CLIENT_ID_KEY)?.trim() || `win-${crypto.randomUUID()}`;
  windowStore.set(WINDOW_CLIENT_ID_KEY, id);
  return id;
}
