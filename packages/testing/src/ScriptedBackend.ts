/*
 * Plays a terminal backend without starting a process: a spawn only adds a session to a list, and
 * through that session the test prints or ends, which calls the callbacks registered under its
 * `ptyId`. Input, sizes and pauses from the other side are recorded in lists that all sessions
 * share. State, directories and remote system are answered from public fields, which a test may
 * set at any time.
 */
import type { SessionEnd, TerminalBackend } from '@tovrel/backend/services/terminal/TerminalBackend.ts';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';

export interface ScriptedSession {
  readonly ptyId: string;
  readonly config: TerminalConfig;
  isKilled: boolean;
  print(data: string): void;
  end(code: number, how?: SessionEnd): void;
}

/** A backend whose sessions do what the test says. */
export class ScriptedBackend implements TerminalBackend {
  readonly sessions: ScriptedSession[] = [];
  readonly written: string[] = [];
  readonly resized: string[] = [];
  readonly pauses: boolean[] = [];
  state: 'initializing' | 'ready' | 'failed' = 'ready';
  cwd: string | undefined;
  homeDir: string | undefined;
  remoteOs: RemoteOs | undefined = 'unix';
  /** Replaced to delay or refuse a start. */
  beforeSpawn: () => Promise<void> | void = () => {};
  readonly #onData = new Map<string, (data: string) => void>();
  readonly #onExit = new Map<string, Parameters<TerminalBackend['onExit']>[1]>();

  /** The session that was started last. */
  get session(): ScriptedSession {
    const session = this.sessions.at(-1);
    if (!session) throw new Error('No session has been started.');
    return session;
  }

  async spawn(config: TerminalConfig): Promise<string> {
    // A rejection here ends the start before any session is recorded.
    await this.beforeSpawn();
    // The number counts the sessions of all configs: after `a/0`, a start of config `b` gives
    // `b/1`. It is taken after the wait, so delayed starts are numbered as they get through.
    const ptyId = `${config.id}/${this.sessions.length}`;
    this.sessions.push({
      ptyId,
      config,
      isKilled: false,
      // The callback is looked up at each call, so text printed before `onData` has registered one
      // is dropped, not kept.
      print: (data) => this.#onData.get(ptyId)?.(data),
      end: (code, how) => this.#onExit.get(ptyId)?.(code, undefined, how),
    });
    return ptyId;
  }

  write(_ptyId: string, data: string): void {
    this.written.push(data);
  }

  resize(_ptyId: string, cols: number, rows: number): void {
    this.resized.push(`${cols}x${rows}`);
  }

  /**
   * Only marks the session and ignores an unknown id. No exit is reported until the test calls
   * `end`.
   */
  kill(ptyId: string): void {
    const session = this.sessions.find((candidate) => candidate.ptyId === ptyId);
    if (session) session.isKilled = true;
  }

  onData(ptyId: string, callback: (data: string) => void): void {
    // One callback for each id: a second registration replaces the first.
    this.#onData.set(ptyId, callback);
  }

  onExit(ptyId: string, callback: Parameters<TerminalBackend['onExit']>[1]): void {
    this.#onExit.set(ptyId, callback);
  }

  setOutputPaused(_ptyId: string, paused: boolean): void {
    this.pauses.push(paused);
  }

  getInitializationState(): 'initializing' | 'ready' | 'failed' {
    return this.state;
  }

  getCwd(): string | undefined {
    return this.cwd;
  }

  async getHomeDir(): Promise<string | undefined> {
    return this.homeDir;
  }

  getRemoteOs(): RemoteOs | undefined {
    return this.remoteOs;
  }

  async getSystemInfo(): Promise<TerminalSystemInfo | undefined> {
    return undefined;
  }
}
