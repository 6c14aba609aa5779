import { randomUUID } from 'node:crypto';
import { allElements, type XmlElement } from '@tovrel/backend/services/winrm/xml.ts';
import { runCommandLine, type WindowsMachine } from './wsmanHost.ts';

export const SHELL_NAMESPACE = 'http://schemas.microsoft.com/wbem/wsman/1/windows/shell';

/** An answer that the host gives in place of doing what it is asked. */
export interface Refusal {
  status?: number;
  code?: string;
  reason?: string;
}

export interface Answer {
  status?: number;
  /** What stands in the envelope's body. */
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

/** The exit code of a program that Ctrl+C has ended. */
export const CTRL_C_EXIT = -1_073_741_510;

/** A remote shell with its commands. */
export class Shell {
  readonly id: string;
  readonly #machine: WindowsMachine;
  readonly #encoding: BufferEncoding;
  /** By command id. */
  readonly #outputs = new Map<string, Output>();
  readonly #interrupts = new Map<string, AbortController>();
  readonly #ended = new AbortController();

  constructor(id: string, machine: WindowsMachine, encoding: BufferEncoding) {
    this.id = id;
    this.#machine = machine;
    this.#encoding = encoding;
  }

  start(envelope: XmlElement): string {
    const [command] = allElements(envelope, 'Command');
    const commandId = randomUUID().toUpperCase();
    const output = new Output();
    this.#outputs.set(commandId, output);
    const print = (stream: string) => (data: string | Uint8Array) =>
      output.write(stream, typeof data === 'string' ? Buffer.from(data, this.#encoding) : data);
    const interrupt = new AbortController();
    this.#interrupts.set(commandId, interrupt);
    const ended = AbortSignal.any([this.#ended.signal, interrupt.signal]);
    const io = { stdout: print('stdout'), stderr: print('stderr'), ended };
    runCommandLine(this.#machine, command?.text ?? '', io).then((exitCode) => output.end(exitCode));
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

  /** Ends a command as Ctrl+C does. */
  interrupt(envelope: XmlElement): Answer {
    const [signal] = allElements(envelope, 'Signal');
    const commandId = signal?.attributes.get('CommandId') ?? '';
    const [code] = allElements(envelope, 'Code');
    if (code?.text !== `${SHELL_NAMESPACE}/signal/ctrl_c`) return fault({ reason: 'Unknown signal.' });
    this.#outputs.get(commandId)?.end(CTRL_C_EXIT);
    this.#interrupts.get(commandId)?.abort();
    return { content: '<r:SignalResponse />' };
  }

  end(): void {
    this.#ended.abort();
    for (const output of this.#outputs.values()) output.end(-1);
  }
}

/** What a command has sent and nobody has fetched yet. */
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
