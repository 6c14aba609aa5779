import type { Writable } from 'node:stream';

/**
 * Lets all that is written in one turn leave together. ssh2 writes each packet in three pieces; alone, each of them
 * would cross the network and wake the server.
 */
export function gatherWrites<Stream extends Writable>(stream: Stream): Stream {
  const { write } = stream;
  let isGathering = false;
  stream.write = (...args: unknown[]) => {
    if (!isGathering) {
      isGathering = true;
      stream.cork();
      process.nextTick(() => {
        isGathering = false;
        stream.uncork();
      });
    }
    return Reflect.apply(write, stream, args);
  };
  return stream;
}
