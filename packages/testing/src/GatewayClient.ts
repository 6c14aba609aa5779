import { once } from 'node:events';
import { WebSocket } from 'ws';

interface PushFrame {
  type: string;
  channel?: string;
  payload?: unknown;
  data?: unknown;
}

interface ResponseFrame {
  type: string;
  id: string;
  ok: boolean;
  result?: unknown;
  error?: { code: string; message: string };
}

/** What a small client of the gateway does: numbered requests, and pushes in between. */
export class GatewayClient {
  readonly #socket: WebSocket;
  readonly #answers = new Map<string, (frame: ResponseFrame) => void>();
  readonly pushes: PushFrame[] = [];
  readonly #watchers = new Set<() => void>();
  #count = 0;

  constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.on('message', (data) => {
      const frame = JSON.parse(String(data));
      if (frame.type === 'gateway:response') this.#answers.get(frame.id)?.(frame);
      else this.pushes.push(frame);
      for (const look of this.#watchers) look();
    });
  }

  static async connect(url: string, headers: Record<string, string> = {}): Promise<GatewayClient> {
    const client = new GatewayClient(new WebSocket(url, { headers }));
    await once(client.#socket, 'open');
    return client;
  }

  /** The whole response, whether the method succeeded or not. */
  request(method: string, params?: unknown): Promise<ResponseFrame> {
    const id = String(++this.#count);
    return new Promise((resolve) => {
      this.#answers.set(id, resolve);
      this.#socket.send(JSON.stringify({ id, method, params }));
    });
  }

  async call<Result = unknown>(method: string, params?: unknown): Promise<Result> {
    const { ok, result, error } = await this.request(method, params);
    if (!ok) throw new Error(`${method}: ${error?.code} ${error?.message}`);
    return result as Result;
  }

  /** The payload of the first push that the test looks for, whether it came already or is still to come. */
  push<Payload = unknown>(isWanted: (payload: Payload) => boolean): Promise<Payload> {
    return new Promise((resolve) => {
      const look = () => {
        const found = this.pushes.find(({ payload }) => isWanted(payload as Payload));
        if (!found) return;
        this.#watchers.delete(look);
        resolve(found.payload as Payload);
      };
      this.#watchers.add(look);
      look();
    });
  }

  async close(): Promise<void> {
    // The other end may have died.
    if (this.#socket.readyState === WebSocket.CLOSED) return;
    this.#socket.close();
    await once(this.#socket, 'close');
  }
}
