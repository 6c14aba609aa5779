import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import { allElements, firstText, parseXml, type XmlElement } from '@tovrel/backend/services/winrm/xml.ts';
import { RelayedHost } from './relayedHost.ts';
import type { WinrmHost } from './startWinrmHost.ts';
import type { WindowsMachine } from './wsmanHost.ts';
import { type Answer, fault, type Refusal, SHELL_NAMESPACE, SHELL_NOT_FOUND, Shell } from './wsmanShell.ts';

type Operation = 'Create' | 'Command' | 'Receive' | 'Signal' | 'Delete';

export interface WsmanServerOptions extends Partial<Omit<WindowsMachine, 'ran'>> {
  /** A real host that takes the place of the small machine: then this is a gateway before it. */
  powerShell?: WinrmHost;
  /** How much faster than elsewhere time passes where the host waits for news of a command. */
  clockSpeed?: number;
}

export interface WsmanServer {
  /** How to log in. */
  readonly address: WinrmHost;
  /** The commands that have run on the machine, in order. */
  readonly ran: string[];
  /** The operations of all requests that were let in, with the seconds that the host was given for each. */
  readonly requests: readonly { operation: Operation; seconds: number }[];
  /** How many shells and pools are open. */
  readonly openShells: number;
  /** Refuses the next request of that kind. */
  refuseNext(operation: Operation, refusal: Refusal): void;
  /** Does what the next request of that kind asks for, but loses the connection before the answer. */
  cutNext(operation: Operation): void;
  /** Ends all shells, as a host does with those that have rested for long. */
  dropShells(): Promise<void>;
  /** Resolves once the condition holds, which is looked at with every request. */
  until(condition: () => boolean): Promise<void>;
}

const HOST = '127.0.0.1';
const ACCOUNT = { username: 'alice', password: 'open: <sesame> & "more"' };
const AUTHORIZATION = `Basic ${Buffer.from(`${ACCOUNT.username}:${ACCOUNT.password}`).toString('base64')}`;

/**
 * A Windows host's "/wsman" endpoint with a small machine behind it, for what a real one can't be made to do: lose shells
 * and connections, or refuse a request. It takes Basic only. It ends with the test.
 */
export async function startWsmanServer(
  t: TestContext,
  options: WsmanServerOptions = {},
): Promise<WsmanServer> {
  const endpoint = new Endpoint(options);
  const server = createServer((request, response) => {
    endpoint.handle(request, response).catch((error) => response.destroy(error));
  });
  server.listen(0, HOST);
  await once(server, 'listening');
  t.after(async () => {
    // A real host ends its shells itself, and may have done so.
    await endpoint.dropShells().catch(() => {});
    server.close();
    server.closeAllConnections();
    await once(server, 'close');
  });
  const { port } = server.address() as AddressInfo;
  return Object.assign(endpoint, { address: { host: HOST, port, ...ACCOUNT } });
}

class Endpoint {
  readonly ran: string[] = [];
  readonly requests: { operation: Operation; seconds: number }[] = [];
  readonly #machine: WindowsMachine;
  readonly #powerShell: RelayedHost | undefined;
  readonly #clockSpeed: number;
  readonly #shells = new Map<string, Shell>();
  readonly #refusals = new Map<Operation, Refusal[]>();
  readonly #cuts = new Set<Operation>();
  readonly #watchers = new Set<() => void>();

  constructor({ powerShell, clockSpeed = 1, ...machine }: WsmanServerOptions) {
    this.#machine = {
      name: 'WIN-TEST',
      home: 'C:\\Users\\alice',
      directories: [],
      environment: {},
      programs: {},
      ...machine,
      ran: this.ran,
    };
    this.#powerShell = powerShell && new RelayedHost(powerShell);
    this.#clockSpeed = clockSpeed;
  }

  get openShells(): number {
    return this.#powerShell?.openShells.size ?? this.#shells.size;
  }

  refuseNext(operation: Operation, refusal: Refusal): void {
    this.#refusals.set(operation, [...(this.#refusals.get(operation) ?? []), refusal]);
  }

  cutNext(operation: Operation): void {
    this.#cuts.add(operation);
  }

  async dropShells(): Promise<void> {
    await this.#powerShell?.dropShells();
    for (const shell of this.#shells.values()) shell.end();
    this.#shells.clear();
  }

  async until(condition: () => boolean): Promise<void> {
    while (!condition()) await new Promise<void>((resolve) => this.#watchers.add(resolve));
  }

  async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = await readText(request);
    if (request.headers.authorization !== AUTHORIZATION) {
      response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="WSMAN"' }).end();
      return;
    }
    const envelope = parseXml(body);
    const operation = firstText(envelope, 'Action').split('/').at(-1) as Operation;
    const seconds = Number(/^PT([\d.]+)S$/.exec(firstText(envelope, 'OperationTimeout'))?.[1]);
    this.requests.push({ operation, seconds });
    this.#notify();

    const { status, envelope: answer } = await this.#answer(operation, seconds, envelope, body);
    this.#notify();
    if (this.#cuts.delete(operation)) {
      response.destroy();
      return;
    }
    response.writeHead(status, { 'Content-Type': 'application/soap+xml;charset=UTF-8' }).end(answer);
  }

  #notify(): void {
    for (const look of this.#watchers) look();
    this.#watchers.clear();
  }

  async #answer(operation: Operation, seconds: number, envelope: XmlElement, body: string) {
    const refusal = this.#refusals.get(operation)?.shift();
    const waitSeconds = seconds / this.#clockSpeed;
    if (!refusal && this.#powerShell)
      return this.#powerShell.post(body.replace(`PT${seconds}.000S`, `PT${waitSeconds}S`));
    const answer = refusal ? fault(refusal) : await this.#answerByItself(operation, waitSeconds, envelope);
    const { status = 200, content } = answer;
    const start = `<s:Envelope xmlns:s="soap" xmlns:r="${SHELL_NAMESPACE}"><s:Body>`;
    return { status, envelope: content && `${start}${content}</s:Body></s:Envelope>` };
  }

  async #answerByItself(operation: Operation, waitSeconds: number, envelope: XmlElement): Promise<Answer> {
    if (operation === 'Create') return this.#create(envelope);

    const [selector] = allElements(envelope, 'Selector');
    const shell = this.#shells.get(selector?.text ?? '');
    if (!shell) return fault(SHELL_NOT_FOUND);
    if (operation === 'Command') return { content: `<r:CommandId>${shell.start(envelope)}</r:CommandId>` };
    if (operation === 'Receive') return shell.receive(envelope, waitSeconds * 1000);
    if (operation === 'Signal') return shell.interrupt(envelope);
    this.#shells.delete(shell.id);
    shell.end();
    return { content: '' };
  }

  #create(envelope: XmlElement): Answer {
    const id = randomUUID().toUpperCase();
    const options = [...allElements(envelope, 'Option')];
    const isUtf8 = options.some(
      ({ attributes, text }) => attributes.get('Name') === 'WINRS_CODEPAGE' && text === '65001',
    );
    this.#shells.set(id, new Shell(id, this.#machine, isUtf8 ? 'utf8' : 'latin1'));
    return {
      content:
        '<x:ResourceCreated xmlns:x="transfer"><w:SelectorSet xmlns:w="wsman">' +
        `<w:Selector Name="ShellId">${id}</w:Selector></w:SelectorSet></x:ResourceCreated>`,
    };
  }
}
