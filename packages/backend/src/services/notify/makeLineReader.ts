/** Continuation lines have a hyphen after their code. */
const LAST_LINE = /(?:^|[\r\n])\d{3}(?: [^\r\n]*)?\r?\n/;
const MAX_REPLY_CHARS = 64 * 1024;

/** Answers a function that resolves with a mail server's next whole reply, or fails once none can come any more. */
export function makeLineReader(
  subscribe: (onChunk: (chunk: Uint8Array) => void, onFailure: (error: Error) => void) => void,
): () => Promise<string> {
  const decoder = new TextDecoder();
  const waiting: PromiseWithResolvers<string>[] = [];
  let buffer = '';
  let failure: Error | undefined;

  const serve = () => {
    if (waiting.length > 0 && LAST_LINE.test(buffer)) {
      waiting.shift()?.resolve(buffer);
      buffer = '';
    }
    if (failure) for (const { reject } of waiting.splice(0)) reject(failure);
  };
  const fail = (error: Error) => {
    failure ??= error;
    serve();
  };
  subscribe((chunk) => {
    if (buffer.length > MAX_REPLY_CHARS) return fail(new Error('smtp reply is too long'));
    buffer += decoder.decode(chunk, { stream: true });
    serve();
  }, fail);

  return () => {
    const read = Promise.withResolvers<string>();
    waiting.push(read);
    serve();
    return read.promise;
  };
}
