import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { PanelKind } from '../../layout/tree/LayoutTree.ts';
import type { TabIdsByKind } from '../terminals/TabVisibility.ts';
import type { CrossWindowPanelDragPayload, CrossWindowTabDragPayload } from './dragState.ts';
import { parseStoredJson, sharedStore } from './textStores.ts';

const WINDOWING_BROADCAST_CHANNEL = 'korvash-windowing-v1';
const WINDOWING_STORAGE_CHANNEL_KEY = `korvash.windowingChannel.${WINDOWING_BROADCAST_CHANNEL}`;

/** What windows tell each other. A window never changes another's state: the one that a message names acts. */
export type WindowingMessage = { sourceClientId: string } & (
  | { type: 'drag-start'; dragKind: 'tab'; tabPayload: CrossWindowTabDragPayload }
  | { type: 'drag-start'; dragKind: 'panel'; panelPayload: CrossWindowPanelDragPayload }
  | { type: 'drag-end' }
  | { type: 'tab-moved'; targetClientId: string; kind: PanelKind; tabId: string }
  | { type: 'panel-moved'; targetClientId: string; sourcePanelId: string; kind: PanelKind; tabIds: string[] }
  | { type: 'main-started' }
  | { type: 'detached-closing'; tabsByKind: TabIdsByKind }
);

/** Carries messages to every other window, in the order in which they were posted. */
export interface WindowingChannel {
  postMessage(message: WindowingMessage): void;
  onmessage: ((event: { data: WindowingMessage }) => void) | null;
  close(): void;
}

export function createWindowingChannel(): WindowingChannel {
  // Pages from a file address each have an origin of their own, which a broadcast does not leave.
  if (globalThis.location?.protocol === 'file:' || !globalThis.BroadcastChannel)
    return createStorageWindowingChannel();
  const broadcast = new BroadcastChannel(WINDOWING_BROADCAST_CHANNEL);
  const channel: WindowingChannel = {
    onmessage: null,
    postMessage: (message) => broadcast.postMessage(message),
    close: () => broadcast.close(),
  };
  broadcast.onmessage = ({ data }) => deliver(channel, data);
  return channel;
}

/** The same over the change events of the shared store. */
export function createStorageWindowingChannel(): WindowingChannel {
  const listen = ({ key, newValue }: StorageEvent) => {
    if (key === WINDOWING_STORAGE_CHANNEL_KEY) deliver(channel, parseStoredJson(newValue));
  };
  const channel: WindowingChannel = {
    onmessage: null,
    postMessage(message) {
      // Writing the same text again would raise no event.
      sharedStore.remove(WINDOWING_STORAGE_CHANNEL_KEY);
      sharedStore.set(WINDOWING_STORAGE_CHANNEL_KEY, JSON.stringify(message));
    },
    close() {
      removeEventListener('storage', listen);
      channel.onmessage = null;
    },
  };
  addEventListener('storage', listen);
  return channel;
}

/** Only our own pages post here; a type that the receiver does not know is its to ignore. */
function deliver(channel: WindowingChannel, data: unknown): void {
  if (isPlainObject(data)) channel.onmessage?.({ data: data as WindowingMessage });
}
