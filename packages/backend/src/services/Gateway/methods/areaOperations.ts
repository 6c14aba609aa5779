import type { NamedOperations, ServiceBridges } from '../bridges/serviceBridges.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import { type MethodContext, methodNotAvailable } from './GatewayMethod.ts';
import { subscribeToLiveDashboard } from './liveDashboardSubscription.ts';
import type { RequestParameters } from './requestParameters.ts';

/** The areas whose methods are not in the table: their bridges name them. */
const AREA_BRIDGES = { observability: 'observabilityBridge', ops: 'opsBridge' } as const;

type Area = keyof typeof AREA_BRIDGES;

export function isAreaMethod(method: string): boolean {
  return areaOf(method) !== undefined;
}

/** The operation behind a method of these areas; nothing that a bridge merely inherits. */
export function findAreaOperation(
  method: string,
  bridges: ServiceBridges,
): NamedOperations[string] | undefined {
  const bridge = findAreaBridge(method, bridges);
  const name = method.slice(method.indexOf(':') + 1);
  return bridge && Object.hasOwn(bridge, name) ? bridge[name] : undefined;
}

export function runAreaOperation(
  method: string,
  params: RequestParameters,
  { bridges, connection }: MethodContext,
): unknown {
  if (!findAreaBridge(method, bridges)) throw methodNotAvailable(method);
  if (method === 'observability:liveDashboardSubscribe' && bridges.liveDashboard) {
    return subscribeToLiveDashboard(bridges.liveDashboard(), params, connection);
  }
  const operation = findAreaOperation(method, bridges);
  if (operation) return operation(params, connection);
  throw new WebSocketRpcError('METHOD_NOT_FOUND', `Unknown ${areaOf(method)} method: ${method}`);
}

function findAreaBridge(method: string, bridges: ServiceBridges): NamedOperations | undefined {
  const area = areaOf(method);
  return area && bridges[AREA_BRIDGES[area]];
}

function areaOf(method: string): Area | undefined {
  const [area, operation] = method.split(':', 2);
  return operation !== undefined && (area === 'observability' || area === 'ops') ? area : undefined;
}
