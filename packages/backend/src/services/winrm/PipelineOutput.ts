import { findProperty, objectText } from './clixml.ts';
import { OutputText } from './OutputText.ts';
import { MSG, type ReceivedMessage } from './psrpMessages.ts';
import type { CommandResult } from './WindowsSession.ts';
import { parseXml, type XmlElement } from './xml.ts';

const PIPELINE_STOPPED = 3;
const PIPELINE_FAILED = 5;

export interface PSRPScriptResult extends CommandResult {
  hadErrors: boolean;
}

/** What a pipeline has said so far, as text. */
export class PipelineOutput {
  isDone = false;
  readonly #stdout = new OutputText();
  readonly #stderr = new OutputText();
  #exitCode = 0;
  #hadErrors = false;

  take({ type, data }: ReceivedMessage): void {
    switch (type) {
      case MSG.PIPELINE_OUTPUT: {
        const object = parseXml(data);
        // A null says nothing, also in a PowerShell window.
        if (object.name !== 'Nil') this.#stdout.append(`${objectText(object)}\n`);
        break;
      }
      case MSG.ERROR_RECORD:
        this.#takeError(parseXml(data));
        break;
      case MSG.PIPELINE_STATE:
        this.#takeState(parseXml(data));
        break;
    }
  }

  takeExitCode(text = ''): void {
    if (/^\s*-?\d+\s*$/.test(text)) this.#exitCode = Number(text);
  }

  result(): PSRPScriptResult {
    return {
      stdout: `${this.#stdout}`,
      stderr: `${this.#stderr}`,
      exitCode: this.#exitCode,
      hadErrors: this.#hadErrors || this.#exitCode !== 0,
    };
  }

  #takeError(record: XmlElement): void {
    this.#hadErrors = true;
    this.#stderr.append(`${objectText(findProperty(record, 'Message') ?? record)}\n`);
  }

  #takeState(state: XmlElement): void {
    this.isDone = true;
    this.takeExitCode(findProperty(state, 'ExitCode')?.text);
    const value = Number((findProperty(state, 'PipelineState') ?? findProperty(state, 'State'))?.text);
    if (value !== PIPELINE_STOPPED && value !== PIPELINE_FAILED) return;
    this.#hadErrors = true;
    // The error that ended the script is told only here.
    const reason = findProperty(state, 'ExceptionAsErrorRecord');
    if (reason) this.#takeError(reason);
  }
}
