/** The same text without the longer one that it was cut from, which the runtime would keep for as long as the piece. */
export function ownCopy(piece: string): string {
  return Buffer.from(piece).toString();
}
