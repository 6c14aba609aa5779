import { randomUUID } from 'node:crypto';

/** A name for a file that is not whole yet. It holds nothing of the final name, which may be as long as names can be. */
export function draftName(): string {
  return `.${randomUUID().slice(0, 8)}.part`;
}

export function isDraftName(path: string): boolean {
  return /(?:^|[/\\])\.[0-9a-f]{8}\.part$/.test(path);
}
