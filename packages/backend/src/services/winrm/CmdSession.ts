import { LoginRefusal } from './LoginRefusal.ts';
import type { RunOptions } from './RunLimit.ts';
import {
  type CommandResult,
  DIRECTORY_QUERY_LIMIT_MS,
  HOST_NAME_LIMIT_MS,
  transcript,
  type WindowsSession,
} from './WindowsSession.ts';
import type { WinHttpOptions } from './WinHttpAuth.ts';
import { type ShellRunOptions, WinRMTransport } from './WinRMTransport.ts';
import { followDirectoryChange, readDirectoryChange } from './windowsDirectories.ts';
import { isRefusedCommand } from './wsman.ts';

/** A tab's commands in one cmd shell, which stays open between them. */
export class CmdSession implements WindowsSession {
  readonly readyText = { protocol: 'WinRM', mode: 'WinRM command/response — Windows Server' };
  cwd: string | undefined;
  readonly #transport: WinRMTransport;
  readonly #print: (text: string) => void;
  readonly #closed = new AbortController();
  /** The shell for the next command. */
  #shellId: string | undefined;
  /** That one and those in which a command may still be running. */
  readonly #openShells = new Set<string>();

  constructor(options: WinHttpOptions, print: (text: string) => void) {
    this.#transport = new WinRMTransport(options);
    this.#print = print;
  }

  connect(): Promise<void> {
    return this.#transport.ping();
  }

  async run(command: string, { timeoutMs, signal }: RunOptions = {}): Promise<CommandResult> {
    // The shell would run the first line, drop the others and report success.
    if (/[\r\n]/.test(command.trim())) {
      throw new Error('This tab runs one command line at a time. Join the lines with " & ".');
    }
    this.#print(transcript.command(command));
    // Each command starts in the shell's first directory. Where the tab's own is gone, it must not do its work there.
    const orElse = readDirectoryChange(command) ? '' : ' || exit 1';
    const prefix = this.cwd ? `cd /d "${this.cwd}"${orElse} & ` : '';
    const result = await this.#runOnce(prefix + command, {
      timeoutMs,
      signal: signal ? AbortSignal.any([signal, this.#closed.signal]) : this.#closed.signal,
      onChunk: (stream, text) => this.#print(transcript[stream](text)),
    });
    if (result.exitCode === 0) await this.#followDirectory(prefix, command);
    this.#print(transcript.exit(result.exitCode));
    return result;
  }

  async readHostName(): Promise<string> {
    const query = 'powershell -NoProfile -Command "$env:COMPUTERNAME"';
    const { stdout } = await this.#transport.runCommand(query, { timeoutMs: HOST_NAME_LIMIT_MS });
    return stdout.trim();
  }

  close(): void {
    this.#closed.abort();
    this.#shellId = undefined;
    for (const shellId of this.#openShells) void this.#deleteShell(shellId);
  }

  /** Sends the line a second time only when the first cannot have started: nothing may happen twice on the host. */
  async #runOnce(line: string, options: ShellRunOptions): Promise<CommandResult> {
    for (let isRepeated = false; ; isRepeated = true) {
      let shellId: string | undefined;
      try {
        shellId = await this.#getShell();
        return await this.#transport.runCommandOnShell(shellId, line, options);
      } catch (error) {
        this.#shellId = undefined;
        const isRefused = isRefusedCommand(error);
        // What its caller has given up must not run on beside the next command.
        if (shellId && (isRefused || options.signal?.aborted)) await this.#deleteShell(shellId);
        const mayHaveStarted = shellId !== undefined && !isRefused;
        const isHopeless = error instanceof LoginRefusal || options.signal?.aborted;
        if (isRepeated || mayHaveStarted || isHopeless) throw error;
      }
    }
  }

  async #getShell(): Promise<string> {
    if (this.#shellId) return this.#shellId;
    const shellId = await this.#transport.createShell();
    this.#openShells.add(shellId);
    this.#shellId = shellId;
    this.cwd ??= await this.#askDirectory('cd');
    return shellId;
  }

  #deleteShell(shellId: string): Promise<void> {
    this.#openShells.delete(shellId);
    return this.#transport.deleteShell(shellId);
  }

  async #followDirectory(prefix: string, command: string): Promise<void> {
    const change = readDirectoryChange(command);
    this.cwd = change
      ? await followDirectoryChange(this.cwd, change, () =>
          this.#askDirectory(`${prefix}cd /d "${change.target}" & cd`),
        )
      : ((await this.#askDirectory(`${prefix}cd`)) ?? this.cwd);
  }

  /** Runs a line that ends by printing the directory, unseen in the tab; nothing when there is no answer. */
  async #askDirectory(line: string): Promise<string | undefined> {
    if (!this.#shellId) return undefined;
    const options = { timeoutMs: DIRECTORY_QUERY_LIMIT_MS, signal: this.#closed.signal };
    try {
      const { stdout } = await this.#transport.runCommandOnShell(this.#shellId, line, options);
      const lines = stdout.split(/\r?\n/).map((text) => text.trim());
      return lines.findLast((text) => /^[a-z]:\\/i.test(text));
    } catch {
      // The command itself has succeeded, and the directory that was known is the best guess.
      return undefined;
    }
  }
}
