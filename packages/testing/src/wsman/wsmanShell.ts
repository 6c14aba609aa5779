import { randomUUID } from 'node:crypto';
import { allElements, firstText, type XmlElement } from '@tovrel/backend/services/winrm/xml.ts';
import { runCommandLine, type WindowsMachine } from './wsmanHost.ts';
import type { PowerShellPool } from './wsmanPowerShell.ts';

export const SHELL_NAMESPACE = 'http://schemas.microsoft.com/wbem/wsman/1/windows/shell';

/** An answer that the host gives in place of doing what it is asked. */
export interface Refusal {
  status?: number;
  code?: string;
  reason?: string;
}

export interface Answer {
  status?: number;
  content: string;
}

export const SHELL_NOT_FOUND: Refusal = {
  code: 'w:InvalidSelectors',
  reason: 'The shell was not found on the server.',
};
const TIMED_OUT: Refusal = { code: 'w:TimedOut', reason: 'There is nothing to tell.' };

export function fault({ status = 500, code, reason }: Refusal): Answer {
  if (!code && !reason) return { status, content: '' };
  const subcode = code ? `<s:Subcode><s:Value>${code}</s:Value></s:Subcode>` : '';
  const text = reason ? `<s:Reason><s:Text xml:lang="en-US">${reason}</s:Text></s:Reason>` : '';
  return { status, content: `<s:Fault><s:Code>${subcode}</s:Code>${text}</s:Fault>` };
}

/** A remote shell with its commands; a PowerShell pool is one whose commands are scripts. */
export class Shell {
  readonly id: string;
  readonly #machine: WindowsMachine;
  readonly #encoding: BufferEncoding;
  readonly #pool: PowerShellPool | undefined;
  /** By command id; that of the pool itself is empty. */
  readonly #outputs = new Map<string, Output>();
  readonly #ended = new AbortController();
  /** The pool's one runspace takes one script at a time. */
  #lastScript: Promise<void> = Promise.resolve();

  constructor(id: string, machine: WindowsMachine, encoding: BufferEncoding, pool?: PowerShellPool) {
    this.id = id;
    this.#machine = machine;
    this.#encoding = encoding;
    this.#pool = pool;
    const output = this.#openOutput('');
    pool?.open((data) => output.write('stdout', data));
  }

  #openOutput(commandId: string): Output {
    const output = new Output();
    this.#outputs.set(commandId, output);
    return output;
  }

  start(envelope: XmlElement): string {
    const { signal: ended } = this.#ended;
    const [command] = allElements(envelope, 'Command');
    if (!this.#pool) {
      const commandId = randomUUID().toUpperCase();
      const output = this.#openOutput(commandId);
      const print = (stream: string) => (data: string | Uint8Array) =>
        output.write(stream, typeof data === 'string' ? Buffer.from(data, this.#encoding) : data);
      const io = { stdout: print('stdout'), stderr: print('stderr'), ended };
      runCommandLine(this.#machine, command?.text ?? '', io).then((exitCode) => output.end(exitCode));
      return commandId;
    }
    const pool = this.#pool;
    const [line] = allElements(envelope, 'CommandLine');
    const commandId = line?.attributes.get('CommandId') ?? '';
    const output = this.#openOutput(commandId);
    const data = Buffer.from(firstText(envelope, 'Arguments'), 'base64');
    this.#lastScript = this.#lastScript
      .then(() => pool.run(data, (piece) => output.write('stdout', piece), ended))
      .then(() => output.end(0));
    return commandId;
  }

  async receive(envelope: XmlElement, timeoutMs: number): Promise<Answer> {
    const [stream] = allElements(envelope, 'DesiredStream');
    const commandId = stream?.attributes.get('CommandId') ?? '';
    const news = await this.#outputs.get(commandId)?.take(timeoutMs);
    if (this.#ended.signal.aborted) return fault(SHELL_NOT_FOUND);
    if (!news) return fault(TIMED_OUT);
    const streams = news.pieces.map(
      ({ stream: name, data }) => `<r:Stream Name="${name}">\n${data.toString('base64')}\n</r:Stream>`,
    );
    const state =
      news.exitCode === undefined
        ? `<r:CommandState State="${SHELL_NAMESPACE}/CommandState/Running" />`
        : `<r:CommandState State="${SHELL_NAMESPACE}/CommandState/Done"><r:ExitCode>${news.exitCode}</r:ExitCode></r:CommandState>`;
    return { content: `<r:ReceiveResponse>${streams.join('')}${state}</r:ReceiveResponse>` };
  }

  end(): void {
    this.#ended.abort();
    for (const output of this.#outputs.values()) output.end(-1);
  }
}

/** What a command or pool has sent and nobody has fetched yet. */
class Output {
  readonly #pieces: { stream: string; data: Buffer }[] = [];
  #exitCode: number | undefined;
  #wake = () => {};

  write(stream: string, data: Uint8Array): void {
    this.#pieces.push({ stream, data: Buffer.from(data) });
    this.#wake();
  }

  end(exitCode: number): void {
    this.#exitCode ??= exitCode;
    this.#wake();
  }

  /** Answers a few pieces at a time, or nothing when there are none for `timeoutMs`. */
  async take(
    timeoutMs: number,
  ): Promise<{ pieces: { stream: string; data: Buffer }[]; exitCode: number | undefined } | undefined> {
    if (this.#pieces.length === 0 && this.#exitCode === undefined) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, timeoutMs);
        this.#wake = () => {
          clearTimeout(timer);
          resolve();
        };
      });
    }
    const pieces = this.#pieces.splice(0, 2);
    const exitCode = this.#pieces.length === 0 ? this.#exitCode : undefined;
    return pieces.length > 0 || exitCode !== undefined ? { pieces, exitCode } : undefined;
  }
}
