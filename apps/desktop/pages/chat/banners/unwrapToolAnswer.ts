const TERMINAL_FRAME = /<terminal_content>\n(.*?)\n<\/terminal_content>/gs;

/** A tool's answer with each output in it marked line by line, as logs do it, in place of the frame for the model. */
export function unwrapToolAnswer(answer: string): string {
  return answer.replace(TERMINAL_FRAME, (_frame, output: string) => output.replace(/^/gm, '  | '));
}
