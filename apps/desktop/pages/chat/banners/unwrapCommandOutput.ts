import { TERMINAL_FRAME } from '@tovrel/shared/terminals/terminalFrame.ts';
import { UNSEEN_END_NOTES } from '@tovrel/shared/terminals/unseenEnds.ts';

const FINISHED_LEAD = /^The command has finished executing\. The following is the output \([^)\n]*\):\n/;
/** From the first opening tag to the last closing one: those between are the command's own output. */
const FRAMED = new RegExp(`${TERMINAL_FRAME.begin}(.*)${TERMINAL_FRAME.end}`, 's');

const UNSEEN_END = new RegExp(`\\n(?:${Object.values(UNSEEN_END_NOTES).map(RegExp.escape).join('|')})$`);

/**
 * A command's output without the frame that the model gets it in, and without what its banner says in the user's
 * language. Every other note around the frame stays. A card shows the end first: the empty rows below a prompt would hide why
 * a tab has refused a command.
 */
export function unwrapCommandOutput(output: string): string {
  return output
    .replace(FINISHED_LEAD, '')
    .replace(UNSEEN_END, '')
    .replace(FRAMED, (_, content: string) => content.trimEnd());
}
