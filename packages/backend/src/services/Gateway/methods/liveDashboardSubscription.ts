import { randomSuffix } from '../../../util/randomSuffix.ts';
import type { LiveDashboardHub } from '../bridges/serviceBridges.ts';
import type { GatewayConnection } from '../GatewayConnection.ts';
import { SharedFrame } from '../GatewayTransport.ts';
import type { RequestParameters } from './requestParameters.ts';

/** Pages that take the same state share its frame. */
const framesByState = new WeakMap<object, SharedFrame>();

/** Sends the live dashboard to the connection until it closes; the latest state arrives before the answer. */
export async function subscribeToLiveDashboard(
  hub: LiveDashboardHub,
  { filter }: RequestParameters,
  connection: GatewayConnection,
): Promise<{ subscribed: true; subscriberId: string }> {
  const id = `ws-${Date.now()}-${randomSuffix()}`;
  await hub.subscribe({
    id,
    filter,
    send: (data) => connection.push(frameOf(data)),
  });
  connection.onClose(() => hub.unsubscribe(id));
  return { subscribed: true, subscriberId: id };
}

function frameOf(data: object): SharedFrame {
  return framesByState.getOrInsertComputed(
    data,
    () => new SharedFrame({ type: 'gateway:event', event: 'observability:dashboard', data }),
  );
}
