import { randomUUID } from 'node:crypto';
import { createAbortError, untilAborted } from '../../util/async/abort.ts';
import type { RunLimit } from './RunLimit.ts';
import { WinHttpAuth, type WinHttpOptions } from './WinHttpAuth.ts';
import {
  ACTIONS,
  ADDRESSING_NAMESPACE,
  ANONYMOUS_ROLE,
  extractShellId,
  OPERATION_TIMEOUT_SECONDS,
  readAnswer,
  SHELL_NAMESPACE,
  SOAP_NAMESPACE,
  signalBody,
  unlessTimedOut,
  WSMAN_NAMESPACE,
} from './wsman.ts';
import { escapeXml, firstText, type XmlElement } from './xml.ts';

const POWERSHELL_NAMESPACE = 'http://schemas.microsoft.com/powershell';
/** The session configuration that every Windows host has. */
const PSRP_SHELL_URI = `${POWERSHELL_NAMESPACE}/Microsoft.PowerShell`;
const MAX_ENVELOPE_SIZE = 512_000;
/** The protocol itself spells it so. */
const CTRL_C = `${POWERSHELL_NAMESPACE}/signal/crtl_c`;

const NAMESPACES = [
  `xmlns:s="${SOAP_NAMESPACE}"`,
  `xmlns:wsa="${ADDRESSING_NAMESPACE}"`,
  `xmlns:wsman="${WSMAN_NAMESPACE}"`,
  'xmlns:wsmv="http://schemas.microsoft.com/wbem/wsman/1/wsman.xsd"',
  `xmlns:rsp="${SHELL_NAMESPACE}"`,
].join(' ');

const MUST = 's:mustUnderstand="true"';
const MAY = 's:mustUnderstand="false"';

/** The requests that carry PowerShell Remoting: each message travels as the content of a remote shell's streams. */
export class PSRPRequests {
  readonly #http: WinHttpAuth;
  readonly #sessionId = `uuid:${randomUUID().toUpperCase()}`;

  constructor(options: WinHttpOptions) {
    this.#http = new WinHttpAuth(options);
  }

  /** Answers the id of the pool's shell, empty when the host gives none. */
  async create(rpid: string, blob: Buffer): Promise<string> {
    const option = '<wsman:Option MustComply="true" Name="protocolversion">2.3</wsman:Option>';
    const body =
      `<rsp:Shell ShellId="${rpid}"><rsp:InputStreams>stdin pr</rsp:InputStreams>` +
      '<rsp:OutputStreams>stdout</rsp:OutputStreams>' +
      `<creationXml xmlns="${POWERSHELL_NAMESPACE}">${blob.toString('base64')}</creationXml></rsp:Shell>`;
    return extractShellId(await this.#post('Create', ACTIONS.Create, optionSet(option), body));
  }

  /** Starts a pipeline and answers its command id. */
  async command(shellId: string, pipelineId: string, blob: Buffer): Promise<string> {
    const option = '<wsman:Option Name="WINRS_SKIP_CMD_SHELL">False</wsman:Option>';
    const body =
      `<rsp:CommandLine CommandId="${pipelineId}"><rsp:Command></rsp:Command>` +
      `<rsp:Arguments>${blob.toString('base64')}</rsp:Arguments></rsp:CommandLine>`;
    const headers = optionSet(option) + selectorSet(shellId);
    const commandId = firstText(await this.#post('Command', ACTIONS.Command, headers, body), 'CommandId');
    if (!commandId) throw new Error('PSRP Command succeeded but no CommandId returned.');
    return commandId;
  }

  /**
   * What a pipeline has to tell, or the pool itself when there is no command id; nothing when the host has had no news
   * for a while. Fails with `timeOutMessage` at the end of the run's time.
   */
  receive(
    shellId: string,
    limit: RunLimit,
    timeOutMessage: string,
    commandId?: string,
  ): Promise<XmlElement | undefined> {
    const seconds = limit.nextWait(this.#http.idleLimitMs, timeOutMessage);
    const option = '<wsman:Option Name="WSMAN_CMDSHELL_OPTION_KEEPALIVE">True</wsman:Option>';
    const target = commandId ? ` CommandId="${commandId}"` : '';
    const body = `<rsp:Receive><rsp:DesiredStream${target}>stdout</rsp:DesiredStream></rsp:Receive>`;
    const headers = optionSet(option) + selectorSet(shellId);
    const operation = commandId ? 'Receive' : 'Receive(init)';
    const answer = this.#post(operation, ACTIONS.Receive, headers, body, seconds);
    return unlessTimedOut(untilAborted(answer, limit.signal, createAbortError));
  }

  /** Ends a pipeline; its pool stays. */
  async stop(shellId: string, commandId: string): Promise<void> {
    await this.#post('Signal', ACTIONS.Signal, selectorSet(shellId), signalBody(commandId, CTRL_C));
  }

  /** Never fails: a shell that is gone already is as good as one that has been deleted. */
  async delete(shellId: string): Promise<void> {
    await this.#post('Delete', ACTIONS.Delete, selectorSet(shellId), '').catch(() => {});
  }

  async #post(
    operation: string,
    action: string,
    headers: string,
    body: string,
    timeoutSeconds = OPERATION_TIMEOUT_SECONDS,
  ): Promise<XmlElement> {
    const envelope = [
      `<s:Envelope ${NAMESPACES} xml:lang="en-US"><s:Header>`,
      `<wsa:Action ${MUST}>${action}</wsa:Action>`,
      `<wsmv:DataLocale ${MAY} xml:lang="en-US" />`,
      `<wsman:Locale ${MAY} xml:lang="en-US" />`,
      `<wsman:MaxEnvelopeSize ${MUST}>${MAX_ENVELOPE_SIZE}</wsman:MaxEnvelopeSize>`,
      `<wsa:MessageID>uuid:${randomUUID()}</wsa:MessageID>`,
      `<wsman:OperationTimeout>PT${timeoutSeconds}.000S</wsman:OperationTimeout>`,
      `<wsa:ReplyTo><wsa:Address ${MUST}>${ANONYMOUS_ROLE}</wsa:Address></wsa:ReplyTo>`,
      `<wsman:ResourceURI ${MUST}>${PSRP_SHELL_URI}</wsman:ResourceURI>`,
      `<wsmv:SessionId ${MAY}>${this.#sessionId}</wsmv:SessionId>`,
      `<wsa:To>${escapeXml(this.#http.endpoint())}</wsa:To>`,
      `${headers}</s:Header><s:Body>${body}</s:Body></s:Envelope>`,
    ].join('');
    return readAnswer('PSRP', operation, await this.#http.post(envelope));
  }
}

function optionSet(options: string): string {
  return `<wsman:OptionSet ${MUST}>${options}</wsman:OptionSet>`;
}

function selectorSet(shellId: string): string {
  return `<wsman:SelectorSet><wsman:Selector Name="ShellId">${shellId}</wsman:Selector></wsman:SelectorSet>`;
}
