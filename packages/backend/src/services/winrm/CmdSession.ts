import { LoginRefusal } from './LoginRefusal.ts';
import type { OutputPiece, RunOptions, ShownRunOptions } from './RunLimit.ts';
import { findReport, mayChangeDirectory, readReport, reportingLine } from './reportingLine.ts';
import {
  type CommandOptions,
  type CommandResult,
  HOST_NAME_LIMIT_MS,
  transcript,
  type WindowsSession,
} from './WindowsSession.ts';
import type { WinHttpOptions } from './WinHttpAuth.ts';
import { WinRMTransport } from './WinRMTransport.ts';
import { isRefusedCommand, isUnreached } from './wsman.ts';

/** How long a host may take to say where a new shell starts. */
const DIRECTORY_QUERY_LIMIT_MS = 10_000;

const ONLY_CHANGES_DIRECTORY = /^\s*(?:cd|chdir)\b[^&|<>]*$/i;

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

  async run(command: string, { signal, ...limits }: CommandOptions): Promise<CommandResult> {
    // The shell would run the first line, drop the others and report success.
    if (/[\r\n]/.test(command.trim())) {
      throw new Error('This tab runs one command line at a time. Join the lines with " & ".');
    }
    this.#print(transcript.command(command));
    // Each command starts in the shell's first directory. Where the tab's own is gone, it must not do its work there.
    const orElse = ONLY_CHANGES_DIRECTORY.test(command) ? '' : ' || exit 1';
    const line = this.cwd ? `cd /d "${this.cwd}"${orElse} & ${command}` : command;
    const options = {
      ...limits,
      signal: signal ? AbortSignal.any([signal, this.#closed.signal]) : this.#closed.signal,
    };
    const result = mayChangeDirectory(command)
      ? await this.#runAndFollow(line, options)
      : await this.#runOnce(line, { ...options, onOutput: this.#show });
    this.#print(transcript.exit(result.exitCode));
    return result;
  }

  /** Runs a line that tells where it has ended, which the tab does not show. */
  async #runAndFollow(line: string, options: RunOptions): Promise<CommandResult> {
    let held = '';
    const onOutput = (piece: OutputPiece) => {
      if (piece.stream === 'stderr') return this.#show(piece);
      const output = held + piece.text;
      const end = findReport(output);
      held = output.slice(end);
      this.#show({ ...piece, text: output.slice(0, end) });
    };
    const result = await this.#runOnce(reportingLine(line), { ...options, onOutput });
    const report = readReport(held);
    if (report) {
      this.cwd = report.directory;
      return { ...result, stdout: result.stdout.slice(0, -held.length), exitCode: report.exitCode };
    }
    const notice = `Nobody knows in which directory this line has ended. The next one starts in ${this.cwd}.\r\n`;
    this.#show({ stream: 'stdout', text: held });
    this.#show({ stream: 'stderr', text: notice });
    return { ...result, stderr: result.stderr + notice };
  }

  readonly #show = (piece: OutputPiece): void => {
    if (piece.text) this.#print(transcript.output(piece));
  };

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
  async #runOnce(line: string, options: ShownRunOptions): Promise<CommandResult> {
    for (let isRepeated = false; ; isRepeated = true) {
      let shellId: string | undefined;
      try {
        shellId = await this.#getShell();
        return await this.#transport.runCommandOnShell(shellId, line, options);
      } catch (error) {
        if (isUnreached(error)) throw error;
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
    this.cwd ??= await this.#askDirectory(shellId);
    return shellId;
  }

  #deleteShell(shellId: string): Promise<void> {
    this.#openShells.delete(shellId);
    return this.#transport.deleteShell(shellId);
  }

  /** Where a new shell starts each line; nothing when there is no answer. */
  async #askDirectory(shellId: string): Promise<string | undefined> {
    const options = { timeoutMs: DIRECTORY_QUERY_LIMIT_MS, signal: this.#closed.signal };
    try {
      const { stdout } = await this.#transport.runCommandOnShell(shellId, 'cd', options);
      return stdout.trim() || undefined;
    } catch {
      // The command that needs the shell will tell what is wrong with it.
      return undefined;
    }
  }
}
