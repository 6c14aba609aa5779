/*
 * Runs a tab's commands as PowerShell scripts on a Windows host and carries the directory that one
 * of them reports over to the next. `run` wraps the command in a reporting script, shows its
 * output while it runs, and then reads directory and exit code from the last object that came
 * back. `close` ends a run that is still under way through a signal that is joined to the caller's
 * own.
 */
import { PSRPTransport } from './PSRPTransport.ts';
import { readReport, reportingScript } from './reportingScript.ts';
import {
  type CommandOptions,
  type CommandResult,
  HOST_NAME_LIMIT_MS,
  transcript,
  type WindowsSession,
} from './WindowsSession.ts';
import type { WinHttpOptions } from './WinHttpAuth.ts';

/** The one habit of cmd that PowerShell has no alias for. */
const CHANGE_OF_DRIVE = /^(\s*(?:cd|chdir)\s+)\/d\s+/i;

const LOST_STATE =
  'PowerShell had to begin anew on the host before this command, without the variables, functions and modules of earlier ones.\n';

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

  async run(command: string, { signal, width, ...options }: CommandOptions): Promise<CommandResult> {
    this.#print(transcript.command(command));
    // `cd /d D:\Temp` is sent as `cd D:\Temp`: only the captured `cd ` is put back. The log above
    // already shows the command as it was typed.
    const script = reportingScript(command.replace(CHANGE_OF_DRIVE, '$1'), { directory: this.cwd, width });
    const result = await this.#transport.runScriptOnPool(script, {
      ...options,
      signal: signal ? AbortSignal.any([signal, this.#closed.signal]) : this.#closed.signal,
      onOutput: (piece) => this.#print(transcript.output(piece)),
    });
    if (result.hasLostPool) {
      result.stderr += LOST_STATE;
      this.#print(transcript.output({ stream: 'stderr', text: LOST_STATE }));
    }
    const { stdout, stderr, exitCode, isCutShort, lastObject } = result;
    const report = lastObject && readReport(lastObject);
    // A script that was interrupted reports nothing any more.
    if (!report && !isCutShort)
      throw new Error('PowerShell has ended on the host before it could tell how the command went.');
    // After an interruption there may be no report, and the tab then stays in the directory it
    // had.
    this.cwd = report?.directory ?? this.cwd;
    return { stdout, stderr, exitCode: exitCode ?? (isCutShort || !report ? 1 : report.exitCode) };
  }

  async readHostName(): Promise<string> {
    const { stdout } = await this.#transport.runScript('$env:COMPUTERNAME', {
      timeoutMs: HOST_NAME_LIMIT_MS,
    });
    return stdout.trim();
  }

  close(): void {
    // This signal cannot be reset, so a later `run` starts with one that is already aborted.
    this.#closed.abort();
    void this.#transport.closePool();
  }
}
