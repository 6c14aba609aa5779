const SEQUENCE_OR_RETURN = /[\x1b\x9b][[()#;?]*(?:\d{1,4}(?:;\d{0,4})*)?[\dA-ORZcf-nqry=><]|\r/g;

/** The text without colours, cursor movements and carriage returns. */
export function stripAnsi(text: string): string {
  return text.replace(SEQUENCE_OR_RETURN, '');
}
