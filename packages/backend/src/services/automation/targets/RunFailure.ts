import { redactText } from '../../redaction/redactText.ts';

const MAX_LINES = 10;
const MAX_LENGTH = 1000;

/** Why a run has not worked on a machine. Answers, ledger events, histories and log lines all tell it from this. */
export interface RunFailure {
  host: string;
  /** Such as "step 2 (copy)"; absent where the run has not come to a step. */
  step?: string;
  reason: string;
  /** What the machine has printed last. */
  output?: string;
}

export function describeFailure({ host, step, reason, output }: RunFailure): string {
  return `${host}${step ? `, ${step}` : ''}: ${withLastLines(reason, output)}`;
}

/** The text, and under it the end of an output, each line marked as such. */
export function withLastLines(text: string, output = ''): string {
  const lines = lastLines(output);
  return lines ? `${text}\n${lines.replace(/^/gm, '  | ')}` : text;
}

/** Puts each output under such a text into the frame in place of its marks. */
export function frameLastLines(text: string, frame: (output: string) => string): string {
  return text.replace(/(?<=\n) {2}\| .*(?:\n {2}\| .*)*/g, (lines) => frame(lines.replace(/^ {2}\| /gm, '')));
}

/** The end of an output as it is shown outside of the record of its run, without what looks like a secret. */
export function lastLines(output: string, maxLength = MAX_LENGTH): string {
  const lines = redactText(output).trimEnd().split('\n').slice(-MAX_LINES).join('\n');
  return lines.length > maxLength ? `…${lines.slice(-maxLength)}` : lines;
}
