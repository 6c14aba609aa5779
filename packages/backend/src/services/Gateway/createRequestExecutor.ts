import type { GatewayService } from '../GatewayService.ts';
import { methodAllowed } from '../security/methodScopes.ts';
import type { RequestExecutor } from './GatewayConnection.ts';
import type { GatewayLogger } from './gatewayServer.ts';
import { isAreaMethod, runAreaOperation } from './methods/areaOperations.ts';
import { methodNotAvailable } from './methods/GatewayMethod.ts';
import { METHOD_TABLE } from './methods/methodTable.ts';
import { asRequestParameters } from './requestParameters.ts';
import type { ServiceBridges } from './serviceBridges.ts';
import { WebSocketRpcError } from './WebSocketRpcError.ts';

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
