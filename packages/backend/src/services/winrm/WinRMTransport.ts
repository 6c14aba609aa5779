import { randomUUID } from 'node:crypto';
import { createAbortError, untilAborted } from '../../util/async/abort.ts';
import { OutputText } from './OutputText.ts';
import { RunLimit, type RunOptions, type ShownRunOptions } from './RunLimit.ts';
import type { CommandResult } from './WindowsSession.ts';
import { WinHttpAuth, type WinHttpOptions } from './WinHttpAuth.ts';
import {
  ACTIONS,
  ADDRESSING_NAMESPACE,
  ANONYMOUS_ROLE,
  extractShellId,
  isDone,
  OPERATION_TIMEOUT_SECONDS,
  readAnswer,
  readStreams,
  SHELL_NAMESPACE,
  SOAP_NAMESPACE,
  signalBody,
  unlessTimedOut,
  WSMAN_NAMESPACE,
} from './wsman.ts';
import { escapeXml, firstText, type XmlElement } from './xml.ts';

const SHELL_URI = `${SHELL_NAMESPACE}/cmd`;
/** In bytes; what Windows takes without being configured for more. */
const MAX_ENVELOPE_SIZE = 153_600;

const CTRL_C = `${SHELL_NAMESPACE}/signal/ctrl_c`;

const RESOURCE_HEADER = `<w:ResourceURI mustUnderstand="true">${SHELL_URI}</w:ResourceURI>`;
/** A shell prints in the code page of its host's country unless it is told to print UTF-8. */
const UTF8_HEADER = '<w:OptionSet><w:Option Name="WINRS_CODEPAGE">65001</w:Option></w:OptionSet>';

/** Runs command lines in cmd shells on a Windows host. */
export class WinRMTransport {
  readonly #http: WinHttpAuth;

  constructor(options: WinHttpOptions) {
    this.#http = new WinHttpAuth(options);
  }

  /** Answers the id of a new shell, which its caller deletes. */
  async createShell(): Promise<string> {
    const body =
      '<rsp:Shell><rsp:InputStreams>stdin</rsp:InputStreams>' +
      '<rsp:OutputStreams>stdout stderr</rsp:OutputStreams></rsp:Shell>';
    const shellId = extractShellId(await this.#post('Create', RESOURCE_HEADER + UTF8_HEADER, body));
    if (!shellId) throw new Error('WinRM Create succeeded but no ShellId returned.');
    return shellId;
  }

  /** Starts the command line and answers its id. */
  async sendCommand(shellId: string, command: string): Promise<string> {
    const body = `<rsp:CommandLine><rsp:Command>${escapeXml(command)}</rsp:Command></rsp:CommandLine>`;
    const commandId = firstText(await this.#post('Command', shellHeaders(shellId), body), 'CommandId');
    if (!commandId) throw new Error('WinRM Command succeeded but no CommandId returned.');
    return commandId;
  }

  /** Deletes the shell and ends what runs in it. A shell that is gone already is as good. */
  async deleteShell(shellId: string): Promise<void> {
    await this.#post('Delete', shellHeaders(shellId), '').catch(() => {});
  }

  /** Proves that the host takes shells from this user. */
  async ping(): Promise<void> {
    await this.deleteShell(await this.createShell());
  }

  /** Runs the command line in a shell of its own. */
  async runCommand(command: string, options: RunOptions = {}): Promise<CommandResult> {
    const shellId = await this.createShell();
    try {
      return await this.runCommandOnShell(shellId, command, options);
    } finally {
      await this.deleteShell(shellId);
    }
  }

  /** Runs the command line in an open shell; when this fails, the command may still be running there. */
  async runCommandOnShell(
    shellId: string,
    command: string,
    { onOutput, ...options }: ShownRunOptions = {},
  ): Promise<CommandResult> {
    const limit = new RunLimit(options);
    const commandId = await this.sendCommand(shellId, command);
    const output = { stdout: new OutputText(), stderr: new OutputText() };
    using _ = limit.heedInterrupt(
      () => this.#post('Signal', shellHeaders(shellId), signalBody(commandId, CTRL_C)),
      () => this.deleteShell(shellId),
    );
    while (true) {
      const seconds = limit.nextWait(
        this.#http.idleLimitMs,
        `WinRM command timed out after ${limit.timeoutMs}ms`,
      );
      const answer = await unlessTimedOut(
        untilAborted(this.#receive(shellId, commandId, seconds), limit.signal, createAbortError),
      );
      if (!answer) continue;
      for (const { name, data } of readStreams(answer)) {
        if (name !== 'stdout' && name !== 'stderr') continue;
        const text = output[name].decode(data);
        if (text) onOutput?.({ stream: name, text });
      }
      if (!isDone(answer)) continue;
      const exitCode = Number.parseInt(firstText(answer, 'ExitCode'), 10) || 0;
      return { stdout: `${output.stdout}`, stderr: `${output.stderr}`, exitCode };
    }
  }

  #receive(shellId: string, commandId: string, seconds: number): Promise<XmlElement> {
    const stream = `<rsp:DesiredStream CommandId="${commandId}">stdout stderr</rsp:DesiredStream>`;
    return this.#post('Receive', shellHeaders(shellId), `<rsp:Receive>${stream}</rsp:Receive>`, seconds);
  }

  async #post(
    operation: keyof typeof ACTIONS,
    headers: string,
    body: string,
    timeoutSeconds = OPERATION_TIMEOUT_SECONDS,
  ): Promise<XmlElement> {
    const envelope =
      '<?xml version="1.0" encoding="UTF-8"?>' +
      `<s:Envelope xmlns:s="${SOAP_NAMESPACE}" xmlns:a="${ADDRESSING_NAMESPACE}" xmlns:w="${WSMAN_NAMESPACE}" ` +
      `xmlns:rsp="${SHELL_NAMESPACE}" xmlns:n="http://schemas.xmlsoap.org/ws/2004/09/enumeration"><s:Header>` +
      `<a:Action>${ACTIONS[operation]}</a:Action><a:To>${escapeXml(this.#http.endpoint())}</a:To>` +
      `<a:ReplyTo><a:Address>${ANONYMOUS_ROLE}</a:Address></a:ReplyTo>` +
      `<a:MessageID>uuid:${randomUUID()}</a:MessageID>` +
      `<w:MaxEnvelopeSize xmlns:w="${WSMAN_NAMESPACE}" mustUnderstand="true">${MAX_ENVELOPE_SIZE}</w:MaxEnvelopeSize>` +
      `<w:OperationTimeout>PT${timeoutSeconds}S</w:OperationTimeout>${headers}</s:Header>` +
      `<s:Body>${body}</s:Body></s:Envelope>`;
    return readAnswer('WinRM', operation, await this.#http.post(envelope));
  }
}

function shellHeaders(shellId: string): string {
  return `${RESOURCE_HEADER}<w:SelectorSet><w:Selector Name="ShellId">${shellId}</w:Selector></w:SelectorSet>`;
}
