import { findProperty, objectText } from './clixml.ts';
import { OutputText } from './OutputText.ts';
import { MSG, type ReceivedMessage } from './psrpMessages.ts';
import type { OutputPiece } from './RunLimit.ts';
import { parseXml, type XmlElement } from './xml.ts';

const PIPELINE_STOPPED = 3;
const PIPELINE_FAILED = 5;
/** The call by which "exit" reaches the window that a runspace belongs to. */
const SET_SHOULD_EXIT = 6;

/** How a PowerShell window marks the records that are no output. */
const LABELS = new Map<number, string>([
  [MSG.DEBUG_RECORD, 'DEBUG'],
  [MSG.VERBOSE_RECORD, 'VERBOSE'],
  [MSG.WARNING_RECORD, 'WARNING'],
]);

export interface PSRPScriptResult {
  stdout: string;
  stderr: string;
  /** Whether an error or Ctrl+C has ended the script. */
  isCutShort: boolean;
  /** With what the script has called "exit", if it has. */
  exitCode: number | undefined;
  /** The last object that was no text. */
  lastObject: XmlElement | undefined;
}

/** What a pipeline has said so far, as a PowerShell window shows it. */
export class PipelineOutput {
  isDone = false;
  readonly #texts = { stdout: new OutputText(), stderr: new OutputText() };
  #news: OutputPiece[] = [];
  #exitCode: number | undefined;
  #isCutShort = false;
  #lastObject: XmlElement | undefined;

  take({ type, data }: ReceivedMessage): void {
    const label = LABELS.get(type);
    if (label) this.#say('stdout', `${label}: ${objectText(parseXml(data))}\n`);
    else if (type === MSG.PIPELINE_OUTPUT) this.#takeOutput(parseXml(data));
    else if (type === MSG.INFORMATION_RECORD) this.#takeInformation(parseXml(data));
    else if (type === MSG.ERROR_RECORD) this.#takeError(parseXml(data));
    else if (type === MSG.PIPELINE_HOST_CALL) this.#takeHostCall(parseXml(data));
    else if (type === MSG.PIPELINE_STATE) this.#takeState(parseXml(data));
  }

  /** What has been said since the last time, in its order. */
  takeNews(): readonly OutputPiece[] {
    return this.#news.splice(0);
  }

  result(): PSRPScriptResult {
    return {
      stdout: `${this.#texts.stdout}`,
      stderr: `${this.#texts.stderr}`,
      isCutShort: this.#isCutShort,
      exitCode: this.#exitCode,
      lastObject: this.#lastObject,
    };
  }

  #say(stream: OutputPiece['stream'], text: string): void {
    this.#texts[stream].append(text);
    const last = this.#news.at(-1);
    if (last?.stream === stream) last.text += text;
    else this.#news.push({ stream, text });
  }

  #takeOutput(object: XmlElement): void {
    if (object.name === 'S') this.#say('stdout', `${objectText(object)}\n`);
    else this.#lastObject = object;
  }

  #takeInformation(record: XmlElement): void {
    const message = findProperty(record, 'MessageData');
    const staysOnLine = findProperty(record, 'NoNewLine')?.text === 'true';
    if (message) this.#say('stdout', objectText(message) + (staysOnLine ? '' : '\n'));
  }

  #takeError(record: XmlElement): void {
    this.#say('stderr', `${objectText(findProperty(record, 'Message') ?? record)}\n`);
  }

  #takeHostCall(call: XmlElement): void {
    const method = findProperty(call, 'mi')?.children.find(({ name }) => name === 'I32');
    if (Number(method?.text) !== SET_SHOULD_EXIT) return;
    const [code] = findProperty(call, 'mp')?.children.find(({ name }) => name === 'LST')?.children ?? [];
    this.#exitCode = Number(code?.text);
  }

  #takeState(state: XmlElement): void {
    this.isDone = true;
    const value = Number(findProperty(state, 'PipelineState')?.text);
    if (value !== PIPELINE_STOPPED && value !== PIPELINE_FAILED) return;
    this.#isCutShort = true;
    // The error that ended the script is told only here.
    const reason = findProperty(state, 'ExceptionAsErrorRecord');
    if (reason) this.#takeError(reason);
  }
}
