import type { Duplex } from 'node:stream';
import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { Client, ClientChannel } from 'ssh2';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';
import { sshConnectionIdentity } from '../terminal/machineIdentity.ts';
import { DEVICE_PROMPT, SH_PROMPT } from '../terminal/shell/prompts.ts';
import { CLEAR_SCREEN, type StatusKind } from '../terminal/statusLines.ts';
import { setupPortForwards } from './connection/portForwards.ts';
import { ProxyLoginRefused } from './connection/proxySockets.ts';
import { isRawShellPreset } from './connection/sshAlgorithms.ts';
import {
  closeClient,
  closeClientAfter,
  connectHop,
  onceUsable,
  type SshContext,
} from './connection/sshConnection.ts';
import { readCredentials, type SshCredentials } from './connection/sshCredentials.ts';
import { buildConnectSocketIfNeeded } from './connection/sshTransport.ts';
import { detectRemoteOs } from './remoteSystem.ts';
import type { SshSession } from './SshSession.ts';
import { NO_ANSWER } from './sftp/AnswerWatch.ts';
import { connectChannel } from './shell/connectChannel.ts';
import { openShellChannel } from './shell/openShellChannel.ts';
import { peekPrompt } from './shell/peekPrompt.ts';
import { ShellStart } from './shell/ShellStart.ts';
import { servePowerShell } from './shell/servePowerShell.ts';

const DEFAULT_TERMINAL_TYPE = 'xterm-256color';

/** In a prompt of Windows, which its console may draw below a line that it has not ended. */
const WINDOWS_PATH = /[a-z]:\\/i;

/** Connects a new session and opens its shell; every outcome shows up as output and as the session's end. */
export async function startSession(session: SshSession, context: SshContext): Promise<void> {
  const { config } = session;
  // Nothing is reported before the caller has had the time to listen, but the server can be called already.
  let isHeard = false;
  const callerListens = delay(context.timing.startDelayMs).then(() => {
    isHeard = true;
  });
  const whenHeard = (task: () => void) => {
    if (isHeard) task();
    else void callerListens.then(task);
  };
  await nextTurn();
  const credentials = await readCredentials(config).catch((error): SshCredentials => {
    whenHeard(() => session.report('failure', `Failed to read private key: ${messageOf(error)}`));
    return {};
  });
  whenHeard(() => session.report('step', `Connecting to ${config.host}:${config.port}...`));
  let client: Client;
  try {
    const transport = await openTransport(session, context, callerListens);
    if (session.hasEnded) return;
    client = connectHop(context, config, credentials, session, transport);
  } catch (error) {
    await callerListens;
    fail(session, 'Connection failed', error);
    return;
  }
  session.resources.defer(() => {
    if (session.lastWork) void closeClientAfter(client, session.lastWork());
    else closeClient(client);
  });
  client.on('error', (error) => whenHeard(() => fail(session, 'SSH Error', error)));
  const closed = () => {
    // A device may end an idle session so; a server that does has been stopped.
    session.end(-1, undefined, session.isDevice ? 'over' : undefined);
  };
  client.on('end', () => whenHeard(closed));
  client.on('close', () => whenHeard(closed));
  onceUsable(client, () => {
    whenHeard(() => {
      openTab(session, client, context).catch((error) => fail(session, 'SSH Error', error));
    });
  });
}

function loginOf({ config }: SshSession): string {
  return sshConnectionIdentity(config, { includeUsername: true }) ?? config.id;
}

async function openTransport(
  session: SshSession,
  context: SshContext,
  callerListens: Promise<void>,
): Promise<Duplex | undefined> {
  const { config } = session;
  if (!config.jumpHost && !config.proxy) return undefined;
  await callerListens;
  const transport = await buildConnectSocketIfNeeded(config, session, context);
  if (transport) session.report('step', '[Final] Using tunnel socket for target connection...');
  return transport;
}

function fail(session: SshSession, what: string, error: unknown): void {
  if (session.hasEnded) return;
  session.initializationState = 'failed';
  const isProxyLogin = error instanceof ProxyLoginRefused;
  const isOwnLogin = error instanceof Error && 'level' in error && error.level === 'client-authentication';
  const isRefused = isProxyLogin || isOwnLogin;
  const isSpared = session.outlook === 'spared';
  const place = isProxyLogin ? 'Proxies' : 'SSH';
  const wayOut =
    isRefused && session.config.entryId
      ? ` Correct it under Connections → ${place}, then right-click the tab to reconnect.`
      : '';
  if (isOwnLogin) session.report('failure', session.refusal + wayOut);
  if (!isSpared) session.report('failure', `${what}: ${messageOf(error)}${isProxyLogin ? wayOut : ''}`);
  session.end(-1, undefined, isRefused && !isSpared ? 'refused' : session.outlook);
}

async function openTab(session: SshSession, client: Client, context: SshContext): Promise<void> {
  const { config } = session;
  session.emit(CLEAR_SCREEN);
  session.report('success', 'Connection established.');
  session.report('step', 'Setting up port forwards...');
  await setupPortForwards(session, client, config.tunnels ?? [], (failure) => {
    session.report('failure', `Port forward failed: ${failure}`);
  });
  if (session.hasEnded) return;

  const isRaw = isRawShellPreset(config.algorithmsPreset);
  const termType = config.termType || DEFAULT_TERMINAL_TYPE;
  // The shell starts while the machine is examined; each round trip saved is time that the user does not wait.
  const opening = openShellChannel(client, { termType, size: session.size, withoutEnvironment: isRaw });
  opening.catch(() => {});
  if (!isRaw) await examineMachine(session, client, context, opening);
  if (session.hasEnded) return;

  session.report('step', 'Opening interactive shell...');
  try {
    const channel = await withTimeLimit(opening, context.timing.shellOpeningMs, NO_ANSWER);
    if (session.hasEnded) return;
    if (isRaw) serveRawShell(session, client, channel);
    else if (session.remoteOs === 'windows')
      await servePowerShell(session, client, { login: channel, termType, timing: context.timing });
    else serveShell(session, channel, new ShellStart(session, context.timing));
  } catch (error) {
    fail(session, 'Failed to open shell', error);
  }
}

/** Learns what machine it is, and opens the way to its files. */
async function examineMachine(
  session: SshSession,
  client: Client,
  context: SshContext,
  shell: Promise<ClientChannel>,
): Promise<void> {
  const login = loginOf(session);
  const cutOffs = context.cutOffs.get(login) ?? 0;
  if (cutOffs > 0 && (await looksLikeDevice(shell, context, cutOffs))) {
    void session.remoteOsKnown.then((remoteOs) => {
      if (!remoteOs) return;
      // It is a shell all the same.
      context.cutOffs.delete(login);
      session.client = client;
      void startFiles(session, client, context);
    });
    return;
  }
  session.client = client;
  session.report('step', 'Detecting remote OS...');
  const startingFiles = startFiles(session, client, context);
  // Not called when the user closes the tab, which tells nothing about the machine.
  const stopWatching = session.exitCallbacks.add(() => context.cutOffs.set(login, cutOffs + 1));
  // Last, because a server may allow no more sessions than the shell and the files need.
  const remoteOs = await detectRemoteOs(client);
  stopWatching();
  if (session.hasEnded) return;
  context.cutOffs.delete(login);
  session.remoteOs = remoteOs;
  // An old PowerShell reports through files. No other shell waits for them.
  if (remoteOs === 'windows') await startingFiles;
}

/**
 * By its prompt. Whatever has ended two logins in a row is one by any prompt but that of Windows, the only machine that has
 * to be examined before its shell is used.
 */
async function looksLikeDevice(
  shell: Promise<ClientChannel>,
  { timing }: SshContext,
  cutOffs: number,
): Promise<boolean> {
  const channel = await withTimeLimit(shell, timing.shellOpeningMs, NO_ANSWER).catch(() => undefined);
  const prompt = channel ? await peekPrompt(channel, timing) : '';
  if (cutOffs > 1) return prompt.trim() !== '' && !WINDOWS_PATH.test(prompt);
  return DEVICE_PROMPT.test(prompt.trim()) && !SH_PROMPT.test(prompt);
}

async function startFiles(session: SshSession, client: Client, { timing }: SshContext): Promise<void> {
  session.report('step', 'Initializing SFTP channel...');
  // The shell may be ready before the files, or have asked something: then the screen is its own.
  const report = (kind: StatusKind, text: string) => {
    if (session.initializationState === 'initializing' && !session.isAsking) session.report(kind, text);
  };
  try {
    await session.sftp.initialize(client, timing.sftpStartMs);
    report('success', 'SFTP channel ready.');
  } catch (error) {
    report('warning', `SFTP unavailable: ${messageOf(error)}. File panel features may be limited.`);
  }
}

function serveRawShell(session: SshSession, client: Client, channel: ClientChannel): void {
  connectChannel(session, channel, (text) => session.receive(text));
  session.initializationState = 'ready';
  session.hasShellIntegration = false;
  session.remoteOs = 'unix';
  if (session.config.algorithmsPreset === 'cisco') session.becomeDevice();
  else session.client = client;
  session.report('success', 'Shell ready.');
}

function serveShell(session: SshSession, channel: ClientChannel, start: ShellStart): void {
  // Ahead of the listener that ends the session, after which nothing is shown any more.
  channel.on('close', () => start.showRefusal());
  connectChannel(session, channel, (text) => start.receive(text));
  session.report('step', 'Initializing shell integration...');
  start.begin();
}
