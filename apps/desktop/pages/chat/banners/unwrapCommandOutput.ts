const FINISHED_LEAD = /^The command has finished executing\. The following is the output \([^)\n]*\):\n/;
/** From the first opening tag to the last closing one: those between are the command's own output. */
const TERMINAL_FRAME = /<terminal_content>\n(.*)\n<\/terminal_content>/s;

/** A command's output without the frame that the model gets it in. Every note around the frame stays. */
export function unwrapCommandOutput(output: string): string {
  return output.replace(FINISHED_LEAD, '').replace(TERMINAL_FRAME, '$1');
}
