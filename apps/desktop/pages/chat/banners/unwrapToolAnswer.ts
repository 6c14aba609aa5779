import { TERMINAL_FRAME } from '@tovrel/shared/terminals/terminalFrame.ts';

const FRAMED = new RegExp(`${TERMINAL_FRAME.begin}(.*?)${TERMINAL_FRAME.end}`, 'gs');

/** A tool's answer with each output in it marked line by line, as logs do it, in place of the frame for the model. */
export function unwrapToolAnswer(answer: string): string {
  return answer.replace(FRAMED, (_frame, output: string) => output.replace(/^/gm, '  | '));
}
