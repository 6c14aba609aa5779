import { TERMINAL_FRAME } from '@tovrel/shared/terminals/terminalFrame.ts';
import { UNSEEN_END_NOTES } from '@tovrel/shared/terminals/unseenEnds.ts';

const FINISHED_LEAD = /^The command has finished executing\. The following is the output \([^)\n]*\):\n/;
/** From the first opening tag to the last closing one: those between are the command's own output. */
const FRAMED = new RegExp(`${TERMINAL_FRAME.begin}(.*)${TERMINAL_FRAME.end}`, 's');

const UNSEEN_END = new RegExp(`\\n(?:${Object.values(UNSEEN_END_NOTES).map(RegExp.escape).join('|')})$`);

/** Chats of earlier versions hold a refusal as the model got it, with the tab's screen. */
const REFUSED_WITH_SCREEN = /^Error: (.*?)\n\nThe current visible state of the terminal tab ".*$/s;

/**
 * A command's output without the frame that the model gets it in, and without what its banner says in the user's
 * language. Every other note around the frame stays.
 */
export function unwrapCommandOutput(output: string): string {
  return output
    .replace(REFUSED_WITH_SCREEN, '$1')
    .replace(FINISHED_LEAD, '')
    .replace(UNSEEN_END, '')
    .replace(FRAMED, (_, content: string) => content.trimEnd());
}
