import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { WinHttpResponse } from './WinHttpAuth.ts';
import { OPEN_FATE } from './WinHttpConnection.ts';
import { allElements, firstText, parseXml, type XmlElement } from './xml.ts';

// The published names of what a remote Windows shell speaks.
export const SOAP_NAMESPACE = 'http://www.w3.org/2003/05/soap-envelope';
export const ADDRESSING_NAMESPACE = 'http://schemas.xmlsoap.org/ws/2004/08/addressing';
export const WSMAN_NAMESPACE = 'http://schemas.dmtf.org/wbem/wsman/1/wsman.xsd';
export const SHELL_NAMESPACE = 'http://schemas.microsoft.com/wbem/wsman/1/windows/shell';
const TRANSFER_NAMESPACE = 'http://schemas.xmlsoap.org/ws/2004/09/transfer';

/** How long the host may work on a request. */
export const OPERATION_TIMEOUT_SECONDS = 60;

export const ANONYMOUS_ROLE = `${ADDRESSING_NAMESPACE}/role/anonymous`;

export const ACTIONS = {
  Create: `${TRANSFER_NAMESPACE}/Create`,
  Command: `${SHELL_NAMESPACE}/Command`,
  Receive: `${SHELL_NAMESPACE}/Receive`,
  Signal: `${SHELL_NAMESPACE}/Signal`,
  Delete: `${TRANSFER_NAMESPACE}/Delete`,
} as const;

/** An answer in which the host says why it did not do what it was asked. */
export class WsmanFault extends Error {
  /** The host had nothing to tell in the time that it was given. */
  readonly isTimeOut: boolean;
  /** Nothing of the command has run. A gateway that fails between here and the host cannot know that. */
  readonly isRefusedCommand: boolean;

  constructor(protocol: string, operation: string, { status, body }: WinHttpResponse) {
    const answer = tryToParse(body);
    const reason = (answer && (firstText(answer, 'Text') || firstText(answer, 'Reason'))) || '';
    const code = (answer && (firstText(answer, 'Subcode') || firstText(answer, 'Value'))) || '';
    const detail = reason || code ? `${code && `(${code}) `}${reason}`.trim() : body.slice(0, 200);
    super(`${protocol} ${operation} failed: HTTP ${status} — ${detail}`);
    this.isTimeOut = /\bTimedOut\b/.test(code);
    const isFromHost = Boolean(reason || code) || (status >= 300 && status < 500);
    this.isRefusedCommand = operation === 'Command' && isFromHost && !this.isTimeOut;
  }
}

/** True when the host was never reached: whatever rests there still does. */
export function isUnreached(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error && /^(connect|getaddrinfo)$/.test(`${error.syscall}`);
}

/** True when the host has not taken the command, so that it can be sent again. */
export function isRefusedCommand(error: unknown): boolean {
  return error instanceof WsmanFault && error.isRefusedCommand;
}

/**
 * The answer to a request that waits for news of something under way on the host, or nothing when there was none in the time
 * that the host was given.
 */
export async function unlessTimedOut<T>(answer: Promise<T>): Promise<T | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof WsmanFault && error.isTimeOut) return undefined;
    if (!isUnreached(error)) throw error;
    throw new Error(`The host can no longer be reached (${messageOf(error)}). ${OPEN_FATE}`, {
      cause: error,
    });
  }
}

/** Proxies and sign-in pages answer with something else than XML. */
function tryToParse(body: string): XmlElement | undefined {
  try {
    return parseXml(body);
  } catch {
    return undefined;
  }
}

/** What the host answers to an operation that it has carried out; fails with its reason when it has not. */
export function readAnswer(protocol: string, operation: string, response: WinHttpResponse): XmlElement {
  const { status, body } = response;
  const answer = status === 200 || status === 201 ? tryToParse(body) : undefined;
  if (!answer) throw new WsmanFault(protocol, operation, response);
  return answer;
}

/** The id of the shell that the host has created, as it was sent; empty when there is none. */
export function extractShellId(answer: XmlElement): string {
  const isShellId = (name: string | undefined) => name?.trim().toLowerCase() === 'shellid';
  const selectors = [...allElements(answer, 'Selector')];
  const plain = selectors.find(({ attributes }) => isShellId(attributes.get('Name')));
  if (plain) return plain.markup.trim();
  const nested = selectors.find((selector) => isShellId(firstText(selector, 'Name')));
  return nested ? firstText(nested, 'Value').trim() : '';
}

/** Asks a command to end. Each kind of shell has a word of its own for that. */
export function signalBody(commandId: string, code: string): string {
  return `<rsp:Signal CommandId="${commandId}"><rsp:Code>${code}</rsp:Code></rsp:Signal>`;
}

/** What the streams of an answer carry, in the order in which they were sent. */
export function* readStreams(answer: XmlElement): Generator<{ name: string; data: Buffer }> {
  for (const { attributes, text } of allElements(answer, 'Stream')) {
    const data = Buffer.from(text, 'base64');
    if (data.length > 0) yield { name: attributes.get('Name')?.toLowerCase() ?? '', data };
  }
}

/** Whether the host says that what was asked for has ended and has nothing more to tell. */
export function isDone(answer: XmlElement): boolean {
  return /CommandState\/Done/i.test(answer.markup);
}
