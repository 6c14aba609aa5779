import { methodAllowed } from '../../security/methodScopes.ts';
import type { ServiceBridges } from '../bridges/serviceBridges.ts';
import type { RequestExecutor } from '../GatewayConnection.ts';
import type { GatewayService } from '../GatewayService.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import type { GatewayLogger } from '../websocket/gatewayServer.ts';
import { isAreaMethod, runAreaOperation } from './areaOperations.ts';
import { methodNotAvailable } from './GatewayMethod.ts';
import { METHOD_TABLE } from './methodTable.ts';
import { asRequestParameters } from './requestParameters.ts';

/** Runs the gateway's methods over the services that the host offers. */
export function createRequestExecutor(
  gateway: GatewayService,
  bridges: ServiceBridges,
  logger: GatewayLogger = console,
): RequestExecutor {
  return async (request, connection) => {
    const name = request.method;
    if (!methodAllowed(name, connection.scopes)) {
      throw new WebSocketRpcError('FORBIDDEN', `Token is not allowed to call ${name}`);
    }
    const params = asRequestParameters(request.params);
    const context = { gateway, bridges, connection, logger };
    if (isAreaMethod(name)) return runAreaOperation(name, params, context);

    const method = METHOD_TABLE.get(name);
    if (!method) throw new WebSocketRpcError('UNKNOWN_METHOD', `Unsupported websocket method: ${name}`);
    if (method.isAvailable?.(bridges) === false) throw methodNotAvailable(name, method.refusal);
    return method.run(params, context);
  };
}
