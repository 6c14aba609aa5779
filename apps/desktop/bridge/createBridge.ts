/*
 * Builds the object through which page code reaches the host, mostly from the channel table
 * `BRIDGE_GROUPS`. `forwardingMembers` makes one function for each entry of that table, and
 * `createBridge` lays the exceptions over them. These are answered in the page, wait for the host
 * or reshape its reply, and must follow the spread to win.
 */
import { BRIDGE_GROUPS, type RequestChannel } from '@tovrel/shared/desktop/channels.ts';
import type { DesktopBridgeApi, ForwardingMembers } from '@tovrel/shared/desktop/DesktopBridgeApi.ts';
import type { HostConnection } from './HostConnection.ts';

type LocalMembers = Pick<DesktopBridgeApi['system'], 'platform' | 'getPathForFile'>;

export function createBridge(host: HostConnection, local: LocalMembers): DesktopBridgeApi {
  const groups = forwardingMembers(host);
  return {
    ...groups,
    system: { ...groups.system, ...local },
    settings: {
      ...groups.settings,
      // An undefined reply, as `requestSync` gives while the page unloads, passes without an
      // error.
      setSync(patch) {
        const reply = host.requestSync('settings:setSync', patch);
        if (reply?.ok === false) throw new Error(reply.error || 'Failed to persist settings.');
      },
    },
    agent: {
      ...groups.agent,
      getSessionSnapshot: async (sessionId) =>
        (await host.request('session:get', sessionId))?.session ?? null,
    },
  };
}

function forwardingMembers(host: HostConnection): ForwardingMembers {
  // The name alone decides: a member that starts with `on` subscribes and returns the function
  // that ends the subscription, any other sends a request.
  const member = (name: string, channel: string) =>
    name.startsWith('on')
      ? (callback: (payload: unknown) => void) => host.subscribe(channel, callback)
      : (...args: never) => host.request(channel as RequestChannel, ...args);
  const groups = Object.entries(BRIDGE_GROUPS).map(([group, channels]) => [
    group,
    Object.fromEntries(Object.entries(channels).map(([name, channel]) => [name, member(name, channel)])),
  ]);
  return Object.fromEntries(groups);
}
