export type RpcErrorCode =
  | 'BAD_JSON'
  | 'BAD_REQUEST'
  | 'FORBIDDEN'
  | 'METHOD_NOT_FOUND'
  | 'NOT_FOUND'
  | 'UNKNOWN_METHOD'
  | 'RATE_LIMITED'
  | 'INTERNAL_ERROR';

/** A gateway failure that reaches the client with its own code. */
export class WebSocketRpcError extends Error {
  readonly code: RpcErrorCode;

  constructor(code: RpcErrorCode, message: string) {
    super(message);
    this.name = 'WebSocketRpcError';
    this.code = code;
  }
}
