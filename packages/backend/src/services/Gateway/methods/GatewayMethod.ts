import type { ServiceBridges } from '../bridges/serviceBridges.ts';
import type { GatewayConnection } from '../GatewayConnection.ts';
import type { GatewayService } from '../GatewayService.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import type { GatewayLogger } from '../websocket/gatewayServer.ts';
import type { RequestParameters } from './requestParameters.ts';

export interface MethodContext {
  gateway: GatewayService;
  bridges: ServiceBridges;
  connection: GatewayConnection;
  logger: GatewayLogger;
}

/** One row of the method table. */
export interface GatewayMethod {
  /** Whether the host offers what the method needs; always, where absent. */
  isAvailable?(bridges: ServiceBridges): boolean;
  /** What clients are told where the host does not; a text with the method's name, where absent. */
  refusal?: string;
  /** Reads all parameters before it does anything. */
  run(params: RequestParameters, context: MethodContext): unknown;
}

type BridgeName = Exclude<keyof ServiceBridges, 'observabilityBridge' | 'liveDashboard' | 'opsBridge'>;
type Operations<Name extends BridgeName> = Required<NonNullable<ServiceBridges[Name]>>;
type Operation = (...args: unknown[]) => unknown;
type ArgumentsOf<T> = T extends (...args: infer Arguments) => unknown ? Arguments : never;
type ResultOf<T> = T extends (...args: never[]) => infer Result ? Awaited<Result> : never;

/** The answer of methods that have nothing to give. */
export const ok = () => ({ ok: true });

/** Makes the rows of one bridge: each reads its parameters, calls one operation and answers what that gives. */
export function methodsOf<Name extends BridgeName>(bridgeName: Name) {
  return <OperationName extends keyof Operations<Name> & string>(
    operationName: OperationName,
    read: (
      params: RequestParameters,
      bridges: ServiceBridges,
    ) => ArgumentsOf<Operations<Name>[OperationName]>,
    {
      answer = (result) => result,
      refusal,
    }: {
      answer?: (
        result: ResultOf<Operations<Name>[OperationName]>,
        args: ArgumentsOf<Operations<Name>[OperationName]>,
      ) => unknown;
      refusal?: string;
    } = {},
  ): GatewayMethod => {
    // The signature above has matched the arguments and the result with the operation; here all are alike.
    const bridgeIn = (bridges: ServiceBridges) =>
      bridges[bridgeName] as Partial<Record<string, Operation>> | undefined;
    return {
      refusal,
      isAvailable: (bridges) => bridgeIn(bridges)?.[operationName] !== undefined,
      async run(params, { bridges }) {
        const args = read(params, bridges);
        const result = await bridgeIn(bridges)?.[operationName]?.(...args);
        return answer(result as ResultOf<Operations<Name>[OperationName]>, args);
      },
    };
  };
}

export function methodNotAvailable(
  method: string,
  refusal = `${method} is not available on this websocket gateway.`,
): WebSocketRpcError {
  return new WebSocketRpcError('METHOD_NOT_FOUND', refusal);
}
