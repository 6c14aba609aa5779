import type { Duplex } from 'node:stream';
import type { SshEndpointConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type ssh2 from 'ssh2';
import type { AuthHandlerMiddleware, Client, ConnectConfig } from 'ssh2';
import { withTimeLimit } from '../../../util/async/withTimeLimit.ts';
import type { SessionEnd } from '../../terminal/TerminalBackend.ts';
import { SSH_KEEPALIVE_COUNT_MAX, type SshTiming } from '../sshTiming.ts';
import { type KnownHosts, knownHostAddress } from './KnownHosts.ts';
import type { PasswordTurns } from './PasswordTurns.ts';
import { resolveSshAlgorithms } from './sshAlgorithms.ts';
import { describeRefusal, NOTHING_LEFT, offerCredentials, type SshCredentials } from './sshCredentials.ts';

const log = logger('SSH');

/** What every connection of the backend shares. */
export interface SshContext {
  ssh2: typeof ssh2;
  knownHosts: KnownHosts;
  timing: SshTiming;
  /**
   * How often in a row a login has ended while its machine was examined. Once, it may have restarted. Some routers close the
   * connection with its second channel each time.
   */
  cutOffs: Map<string, number>;
  passwordTurns: PasswordTurns;
}

/** Whoever goes from hop to hop. */
export interface HopOwner {
  readonly returnsByItself: boolean;
  /** What to tell the user when the machine that is asked now does not let them in. */
  refusal: string;
  /** How the session ends if that machine is the last one. */
  outlook: SessionEnd | undefined;
}

/** How long a server may take over a polite goodbye before the connection is cut. */
const GOODBYE_LIMIT_MS = 2000;

/** The client options of one hop; `stream` is a ready transport to its host in place of a new TCP connection. */
export function buildBaseConnectConfig(
  { host, port, username, readyTimeout, algorithmsPreset }: SshEndpointConfig,
  timing: SshTiming,
  stream?: Duplex,
): ConnectConfig {
  const algorithms = resolveSshAlgorithms(algorithmsPreset);
  return {
    host,
    port,
    username,
    readyTimeout: typeof readyTimeout === 'number' && readyTimeout > 0 ? readyTimeout : timing.readyTimeoutMs,
    keepaliveInterval: timing.keepaliveIntervalMs,
    keepaliveCountMax: SSH_KEEPALIVE_COUNT_MAX,
    ...(algorithms && { algorithms }),
    ...(stream && { sock: stream }),
  };
}

/**
 * Starts connecting to one hop and verifies its host key before anything secret is sent. The caller listens to the
 * client's events in the same turn. Fails at once when the private key cannot be used.
 */
export function connectHop(
  { ssh2, knownHosts, timing, passwordTurns }: SshContext,
  endpoint: SshEndpointConfig,
  credentials: SshCredentials,
  owner: HopOwner,
  stream?: Duplex,
): Client {
  owner.refusal = describeRefusal(endpoint, credentials);
  // The library may not be able to read the key.
  owner.outlook = 'refused';
  const client = new ssh2.Client();
  const address = knownHostAddress(endpoint);
  let firstKey: Buffer | undefined;

  client.on('keyboard-interactive', (_name, _instructions, _language, prompts, answer) => {
    // A dialogue that asks for more than a password needs a person.
    const asksForPassword = prompts.length === 1 && !prompts[0]?.echo;
    answer(asksForPassword ? [credentials.password ?? ''] : []);
  });
  // The server has proved that it owns the key, which an impostor cannot, so it is worth remembering.
  client.once('handshake', () => firstKey && remember(knownHosts, address, [firstKey]));
  // A server tells all its keys to those who trust one of them; that way it can change its algorithms later.
  client.on('hostkeys', (keys) => {
    remember(
      knownHosts,
      address,
      keys.map((key) => key.getPublicSSH()),
    );
  });
  // The two sides have found no algorithms in common.
  client.on('error', (error) => {
    if (error.level !== 'handshake') return;
    owner.outlook = undefined;
    const isModern = !endpoint.algorithmsPreset || endpoint.algorithmsPreset === 'modern';
    if (isModern && error.message.includes('no matching')) error.message += OLD_SERVER;
  });
  client.connect({
    ...buildBaseConnectConfig(endpoint, timing, stream),
    ...credentials,
    tryKeyboard: credentials.password !== undefined,
    authHandler: credentials.password
      ? offerInTurn(client, endpoint, credentials, owner, passwordTurns)
      : offerCredentials(credentials),
    hostVerifier: (key: Buffer) => {
      owner.outlook = undefined;
      try {
        if (!knownHosts.check(address, key)) firstKey = key;
        return true;
      } catch (error) {
        client.emit('error', error);
        return false;
      }
    },
  });
  owner.outlook = 'unreached';
  // Keystrokes and requests are small, and each of them is waited for.
  client.setNoDelay(true);
  if (!stream) gatherWrites(Reflect.get(client, '_sock'));
  signAtOnce(Reflect.get(client, '_protocol'));
  return client;
}

/** Offers a password, unless others refuse it and nobody has asked for this login. */
function offerInTurn(
  client: Client,
  endpoint: SshEndpointConfig,
  credentials: SshCredentials,
  owner: HopOwner,
  turns: PasswordTurns,
): AuthHandlerMiddleware {
  const { host, username } = endpoint;
  const login = [username, credentials.password ?? '', knownHostAddress(endpoint)] as const;
  const offer = offerCredentials(credentials);
  let isClosed = false;
  let hasTurn = false;
  // What a machine refuses that somebody has tried by hand tells the others nothing: it may never have been its password.
  const tell = (isAccepted?: boolean) => {
    if (hasTurn || isAccepted) turns.tell(login, isAccepted);
    hasTurn = false;
  };
  client.once('ready', () => tell(true));
  client.on('error', ({ level }) => {
    // A server that allows few tries says goodbye instead, which has no level.
    if (!level || level === 'client-authentication') tell(false);
  });
  client.once('close', () => {
    isClosed = true;
    tell();
  });
  const takeTurn = async (next: () => void, giveUp: () => void) => {
    hasTurn = await turns.take(login);
    if (isClosed) return tell();
    if (hasTurn) return next();
    owner.outlook = 'spared';
    owner.refusal = `${host} was not asked, since the password of "${username}" is refused. The tab logs in once that works.`;
    giveUp();
  };
  return (methodsLeft, isPartialSuccess, next) => {
    const proceed = () => offer(methodsLeft, isPartialSuccess, next);
    // The password was right, and the machine wants something else as well.
    if (isPartialSuccess) tell(true);
    // The first offer is made before the server has named its methods.
    if (methodsLeft || !owner.returnsByItself) proceed();
    else void takeTurn(proceed, () => next(NOTHING_LEFT));
  };
}

/** The part of ssh2's protocol layer that offers keys: first without a signature, then with one that `sign` makes. */
interface KeyOffers {
  authPK?(username: string, key: unknown, algorithm?: string, sign?: unknown): void;
  _handlers?: { USERAUTH_PK_OK?(protocol: KeyOffers): void };
}

/**
 * The library asks whether the server would take the key before it signs with it. That spares whoever has many keys some
 * signatures; a hop has one, and the question costs it a round trip.
 */
function signAtOnce(protocol: KeyOffers | undefined): void {
  const offer = protocol?.authPK;
  const sign = protocol?._handlers?.USERAUTH_PK_OK;
  if (!protocol || !offer || !sign) return;
  protocol.authPK = (username, key, algorithm, signer) =>
    signer ? offer.call(protocol, username, key, algorithm, signer) : sign(protocol);
}

/**
 * What is sent without waiting for the end of the turn. An upload encrypts megabytes in one turn: held back, they
 * would leave the server idle meanwhile, and take fresh memory each time.
 */
const GATHERED_BYTES = 128 * 1024;

/** The library writes each packet in pieces. With many small requests, a system call for each is a quarter of the work. */
function gatherWrites(socket: Duplex | undefined): void {
  if (!socket) return;
  const write = socket.write.bind(socket);
  socket.write = (...args: unknown[]) => {
    if (socket.writableCorked === 0) {
      socket.cork();
      setImmediate(() => socket.uncork());
    } else if (socket.writableLength >= GATHERED_BYTES) {
      socket.uncork();
      socket.cork();
    }
    return Reflect.apply(write, undefined, args);
  };
}

function remember(knownHosts: KnownHosts, address: string, keys: Buffer[]): void {
  try {
    knownHosts.remember(address, keys);
  } catch (error) {
    log.warn(`The host key of ${address} could not be saved:`, error);
  }
}

const OLD_SERVER =
  '. For an old server choose "Algorithms: Legacy" (without files) under Connections → SSH, then right-click the tab to reconnect';

/** Long enough for the host keys to follow the login on a busy server; others than OpenSSH tell none. */
const HOST_KEYS_LIMIT_MS = 20;

/**
 * Calls back once the login has succeeded and the server has told its host keys. A request that left before them
 * would be answered late: the server's system holds small packets back until the one before is acknowledged, and an
 * acknowledgement with nothing to say takes 40 ms.
 */
export function onceUsable(client: Client, callback: () => void): void {
  client.once('ready', () => {
    const timer = setTimeout(proceed, HOST_KEYS_LIMIT_MS);
    client.once('hostkeys', proceed);
    function proceed() {
      clearTimeout(timer);
      client.off('hostkeys', proceed);
      callback();
    }
  });
}

/** Ends a connection; one whose line is dead is cut. */
export function closeClient(client: Client): void {
  // Behind a goodbye the client's own "destroy" does nothing.
  const socket: Duplex | undefined = Reflect.get(client, '_sock');
  const timer = setTimeout(() => socket?.destroy(), GOODBYE_LIMIT_MS).unref();
  client.once('close', () => clearTimeout(timer));
  client.end();
}

/** Ends a connection once its last work is done, which a dead line does not hold up for ever. */
export async function closeClientAfter(client: Client, work: Promise<void>): Promise<void> {
  await withTimeLimit(work, GOODBYE_LIMIT_MS, 'The server did not answer').catch(() => {});
  closeClient(client);
}
