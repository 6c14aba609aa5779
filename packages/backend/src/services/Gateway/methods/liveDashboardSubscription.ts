import type { LiveDashboardHub } from '../bridges/serviceBridges.ts';
import type { GatewayConnection } from '../GatewayConnection.ts';
import type { RequestParameters } from './requestParameters.ts';

/** Sends the live dashboard to the connection until it closes; the latest state arrives before the answer. */
export async function subscribeToLiveDashboard(
  hub: LiveDashboardHub,
  { filter }: RequestParameters,
  connection: GatewayConnection,
): Promise<{ subscribed: true; subscriberId: string }> {
  const suffix = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  const id = `ws-${Date.now()}-${suffix}`;
  await hub.subscribe({
    id,
    filter,
    send: (data) => connection.send({ type: 'gateway:event', event: 'observability:dashboard', data }),
  });
  connection.onClose(() => hub.unsubscribe(id));
  return { subscribed: true, subscriberId: id };
}
