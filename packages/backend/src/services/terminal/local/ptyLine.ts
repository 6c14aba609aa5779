import { Readable } from 'node:stream';
import type { IPty } from '@lydell/node-pty';

/** The host's end of a pseudo-terminal, which node-pty keeps to itself. */
export interface PtyLine {
  /** Its descriptor is closed only after this stream has been destroyed. */
  stream: Readable;
  descriptor: number;
  /** Where the shell's end stands among the system's files. */
  devicePath: string;
}

/** Nothing on Windows, where a pseudo-terminal is made of pipes. */
export function lineOf(pty: IPty): PtyLine | undefined {
  const stream: unknown = Reflect.get(pty, '_socket');
  const descriptor: unknown = Reflect.get(pty, 'fd');
  const devicePath: unknown = Reflect.get(pty, 'ptsName');
  const isLine =
    stream instanceof Readable && typeof descriptor === 'number' && typeof devicePath === 'string';
  return isLine && process.platform !== 'win32' ? { stream, descriptor, devicePath } : undefined;
}
