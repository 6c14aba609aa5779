import { randomUUID } from 'node:crypto';
import type { TerminalConfig, WinrmConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';
import { statusLine } from '../terminal/statusLines.ts';
import type { TerminalBackend } from '../terminal/TerminalBackend.ts';
import { CmdSession } from './CmdSession.ts';
import { PowerShellSession } from './PowerShellSession.ts';
import type { RunOptions } from './RunLimit.ts';
import { type CommandResult, transcript, type WindowsSession } from './WindowsSession.ts';

/** How long a command waits for the connection test of a new tab. */
const CONNECT_LIMIT_MS = 10_000;
const HTTP_IDLE_LIMIT_MS = 30_000;
const HTTPS_PORT = 5986;

const STILL_INITIALIZING = 'WinRM session is still initializing; try again shortly.';
const ENDED_BY_FORCE =
  'The command did not end when it was interrupted, so its shell was closed on the host.';
const USAGE =
  'Run commands with exec_command / run_fleet_command. ' +
  'Interactive TUI apps are not supported over WinRM/PSRP.\r\n';

interface WinRMInstance {
  config: WinrmConnectionConfig;
  session: WindowsSession;
  /** In characters. */
  width: number;
  state: 'connecting' | 'ready' | 'failed';
  /** Whether the connection test succeeds. */
  connected: Promise<boolean>;
  commandQueue: TurnQueue;
  /** Of the command that runs. */
  interrupt?: AbortController;
  onData?: (data: string) => void;
  onExit?: (code: number) => void;
}

/**
 * Connects tabs to Windows hosts over WinRM. Those have no terminal to offer, so a tab is a log of commands, which come
 * only through `executeCommand`.
 */
export class WinRMBackend implements TerminalBackend {
  readonly #instances = new Map<string, WinRMInstance>();

  async spawn(config: TerminalConfig): Promise<string> {
    if (config.type !== 'winrm') throw new Error('WinRMBackend only supports winrm connections');
    const id = `winrm-${randomUUID()}`;
    const session = createSession(config, (text) => this.#instances.get(id)?.onData?.(text));
    const instance: WinRMInstance = {
      config,
      session,
      width: config.cols,
      state: 'connecting',
      connected: Promise.resolve(false),
      commandQueue: new TurnQueue(),
    };
    this.#instances.set(id, instance);
    instance.connected = connect(instance);
    return id;
  }

  /** Runs a command line after all earlier ones of its tab. */
  async executeCommand(ptyId: string, command: string, options?: RunOptions): Promise<CommandResult> {
    const { state, connected, commandQueue } = this.#find(ptyId);
    if (state === 'failed') throw new Error('WinRM session is not connected (probe failed).');
    const isReady = await withTimeLimit(connected, CONNECT_LIMIT_MS, STILL_INITIALIZING);
    if (!isReady) throw new Error(STILL_INITIALIZING);
    return commandQueue.run(() => {
      const instance = this.#find(ptyId);
      const { session, width } = instance;
      instance.interrupt = new AbortController();
      const { signal: interrupt } = instance.interrupt;
      return session.run(command, { ...options, interrupt, width }).catch((error) => {
        const failure = interrupt.aborted ? new Error(ENDED_BY_FORCE, { cause: error }) : error;
        instance.onData?.(transcript.output({ stream: 'stderr', text: `${messageOf(failure)}\n` }));
        throw failure;
      });
    });
  }

  kill(ptyId: string): void {
    const instance = this.#instances.get(ptyId);
    if (!instance) return;
    this.#instances.delete(ptyId);
    instance.session.close();
    // A command that was just being sent may have opened something since.
    void instance.commandQueue.run(() => instance.session.close());
    instance.onExit?.(0);
    // The connection test may still be under way, and its outcome concerns nobody now.
    instance.onData = instance.onExit = undefined;
  }

  /** There is nobody to read what is typed, but Ctrl+C ends the running command. */
  write(ptyId: string, data: string): void {
    if (data.includes('\x03')) this.#instances.get(ptyId)?.interrupt?.abort();
  }

  resize(ptyId: string, cols: number): void {
    const instance = this.#instances.get(ptyId);
    if (instance) instance.width = cols;
  }

  onData(ptyId: string, callback: (data: string) => void): void {
    const instance = this.#instances.get(ptyId);
    if (instance) instance.onData = callback;
  }

  onExit(ptyId: string, callback: (code: number) => void): void {
    const instance = this.#instances.get(ptyId);
    if (instance) instance.onExit = callback;
  }

  getCwd(ptyId: string): string | undefined {
    return this.#instances.get(ptyId)?.session.cwd;
  }

  async getHomeDir(): Promise<undefined> {}

  getRemoteOs(): 'windows' {
    return 'windows';
  }

  async getSystemInfo(ptyId: string): Promise<TerminalSystemInfo | undefined> {
    const instance = this.#instances.get(ptyId);
    if (instance?.state !== 'ready') return undefined;
    const hostname = await instance.session.readHostName().catch(() => undefined);
    if (hostname === undefined) return undefined;
    return {
      os: 'win32',
      platform: 'win32',
      release: '',
      arch: '',
      hostname: hostname || instance.config.host,
      isRemote: true,
    };
  }

  getInitializationState(ptyId: string): 'ready' | 'failed' | undefined {
    const state = this.#instances.get(ptyId)?.state;
    return state === 'connecting' ? undefined : state;
  }

  #find(ptyId: string): WinRMInstance {
    const instance = this.#instances.get(ptyId);
    if (!instance) throw new Error(`WinRM session not found for ptyId=${ptyId}`);
    return instance;
  }
}

function createSession(config: WinrmConnectionConfig, print: (text: string) => void): WindowsSession {
  const { host, port, username, password, domain, auth, rejectUnauthorized, transport } = config;
  const options = {
    host,
    port,
    username,
    password,
    domain,
    auth,
    rejectUnauthorized,
    timeoutMs: HTTP_IDLE_LIMIT_MS,
  };
  const usualScheme = port === HTTPS_PORT ? 'https' : 'http';
  return transport === 'psrp'
    ? new PowerShellSession({ ...options, transport: usualScheme }, print)
    : new CmdSession({ ...options, transport: transport ?? usualScheme }, print);
}

/** Proves the connection and tells the tab how that went. */
async function connect(instance: WinRMInstance): Promise<boolean> {
  const { config, session } = instance;
  try {
    await session.connect();
  } catch (error) {
    instance.onData?.(statusLine('failure', `WinRM connection failed: ${messageOf(error)}`));
    instance.state = 'failed';
    instance.onExit?.(-1);
    return false;
  }
  instance.state = 'ready';
  const { protocol, mode } = session.readyText;
  const text = `${protocol} session ready to ${config.host}:${config.port} (${mode}).`;
  instance.onData?.(statusLine('success', text) + USAGE);
  return true;
}
