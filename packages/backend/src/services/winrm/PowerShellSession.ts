import { PSRPTransport } from './PSRPTransport.ts';
import type { RunOptions } from './RunLimit.ts';
import { translateCmdToPowerShell } from './translateCmdToPowerShell.ts';
import {
  type CommandResult,
  DIRECTORY_QUERY_LIMIT_MS,
  HOST_NAME_LIMIT_MS,
  transcript,
  type WindowsSession,
} from './WindowsSession.ts';
import type { WinHttpOptions } from './WinHttpAuth.ts';
import { followDirectoryChange, readDirectoryChange } from './windowsDirectories.ts';

/** A tab's commands in one PowerShell runspace, which keeps its variables between them. */
export class PowerShellSession implements WindowsSession {
  readonly readyText = { protocol: 'PSRP', mode: 'PSRP / PowerShell Remoting — no command-length limit' };
  cwd: string | undefined;
  readonly #transport: PSRPTransport;
  readonly #print: (text: string) => void;
  readonly #closed = new AbortController();

  constructor(options: WinHttpOptions, print: (text: string) => void) {
    this.#transport = new PSRPTransport(options);
    this.#print = print;
  }

  connect(): Promise<void> {
    return this.#transport.ping();
  }

  async run(command: string, { timeoutMs, signal }: RunOptions = {}): Promise<CommandResult> {
    this.#print(transcript.command(command));
    const script = translateCmdToPowerShell(command, this.cwd);
    const { stdout, stderr, exitCode, hadErrors } = await this.#transport.runScriptOnPool(script, {
      timeoutMs,
      signal: signal ? AbortSignal.any([signal, this.#closed.signal]) : this.#closed.signal,
    });
    if (stdout) this.#print(transcript.stdout(stdout));
    if (stderr) this.#print(transcript.stderr(stderr));
    const change = hadErrors ? undefined : readDirectoryChange(command);
    if (change) this.cwd = await followDirectoryChange(this.cwd, change, () => this.#askDirectory());
    return { stdout, stderr, exitCode: exitCode || (hadErrors ? 1 : 0) };
  }

  async readHostName(): Promise<string> {
    const { stdout } = await this.#transport.runScript('$env:COMPUTERNAME', {
      timeoutMs: HOST_NAME_LIMIT_MS,
    });
    return stdout.trim();
  }

  close(): void {
    this.#closed.abort();
    void this.#transport.closePool();
  }

  /** The runspace itself has changed its directory, so it can tell. */
  async #askDirectory(): Promise<string | undefined> {
    const options = { timeoutMs: DIRECTORY_QUERY_LIMIT_MS, signal: this.#closed.signal };
    try {
      const { stdout } = await this.#transport.runScriptOnPool('(Get-Location).Path', options);
      return stdout.trim() || undefined;
    } catch {
      // The command itself has succeeded, and the directory that was known is the best guess.
      return undefined;
    }
  }
}
