/** What stands around a tab's output, so that the model tells it from the words of the system. */
export const TERMINAL_FRAME = { begin: '<terminal_content>\n', end: '\n</terminal_content>' };
