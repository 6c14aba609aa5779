/** The messages of PowerShell Remoting that are sent or looked at; all others are passed over. */
export const MSG = {
  SESSION_CAPABILITY: 0x00010002,
  INIT_RUNSPACEPOOL: 0x00010004,
  RUNSPACEPOOL_STATE: 0x00021005,
  CREATE_PIPELINE: 0x00021006,
  PIPELINE_OUTPUT: 0x00041004,
  ERROR_RECORD: 0x00041005,
  PIPELINE_STATE: 0x00041006,
  DEBUG_RECORD: 0x00041007,
  VERBOSE_RECORD: 0x00041008,
  WARNING_RECORD: 0x00041009,
  INFORMATION_RECORD: 0x00041011,
  PIPELINE_HOST_CALL: 0x00041100,
} as const;

/** Stands in for the pipeline in messages about the pool as a whole. */
export const NIL_UUID = '00000000-0000-0000-0000-000000000000';

const TO_SERVER = 2;
const MESSAGE_HEADER_BYTES = 40;
const FRAGMENT_HEADER_BYTES = 21;
const MAX_FRAGMENT_BYTES = 32_768;
const START_FLAG = 1;
const END_FLAG = 2;

/** What may wait for its last fragment, all messages together. */
const MAX_UNFINISHED_BYTES = 64_000_000;

/** A UUID in the byte order of Windows, which has its first three groups little-endian. */
export function guidLe(uuid: string): Buffer {
  const bytes = Buffer.from(uuid.replaceAll('-', ''), 'hex');
  bytes.subarray(0, 4).reverse();
  bytes.subarray(4, 6).reverse();
  bytes.subarray(6, 8).reverse();
  return bytes;
}

export function psrpMessage(messageType: number, rpid: string, pid: string, payload: string): Buffer {
  const start = Buffer.alloc(8);
  start.writeUInt32LE(TO_SERVER, 0);
  start.writeUInt32LE(messageType, 4);
  return Buffer.concat([start, guidLe(rpid), guidLe(pid), Buffer.from(payload)]);
}

/** Cuts messages into fragments, one behind the other; each message has the next object id. */
export function fragmentMessages(
  messages: readonly Buffer[],
  objectIdStart: number,
  maxPayload = MAX_FRAGMENT_BYTES,
): { blob: Buffer; nextObjectId: number } {
  const maxBlob = maxPayload - FRAGMENT_HEADER_BYTES;
  const pieces = messages.flatMap((message, index) => {
    const fragments: Buffer[] = [];
    for (let at = 0, fragmentId = 0; at < message.length; at += maxBlob, fragmentId++) {
      const blob = message.subarray(at, at + maxBlob);
      const header = Buffer.alloc(FRAGMENT_HEADER_BYTES);
      header.writeBigUInt64BE(BigInt(objectIdStart + index), 0);
      header.writeBigUInt64BE(BigInt(fragmentId), 8);
      header[16] = (at === 0 ? START_FLAG : 0) | (at + maxBlob >= message.length ? END_FLAG : 0);
      header.writeUInt32BE(blob.length, 17);
      fragments.push(header, blob);
    }
    return fragments;
  });
  return { blob: Buffer.concat(pieces), nextObjectId: objectIdStart + messages.length };
}

export interface ReceivedMessage {
  type: number;
  /** The body, in CLIXML. */
  data: string;
}

/** Puts messages together again, whose fragments may come in several answers and among those of others. */
export class MessageAssembler {
  readonly #unfinished = new Map<bigint, Buffer[]>();
  #unfinishedBytes = 0;

  /** Takes the next fragments and answers the messages that they complete. */
  unfragmentMessages(data: Buffer): ReceivedMessage[] {
    const messages: ReceivedMessage[] = [];
    let at = 0;
    while (at + FRAGMENT_HEADER_BYTES <= data.length) {
      const objectId = data.readBigUInt64BE(at);
      const flags = data[at + 16]!;
      const blobStart = at + FRAGMENT_HEADER_BYTES;
      at = blobStart + data.readUInt32BE(at + 17);
      const blob = data.subarray(blobStart, at);
      const parts = this.#unfinished.get(objectId) ?? [];
      parts.push(blob);
      this.#unfinishedBytes += blob.length;
      if (flags & END_FLAG) {
        this.#unfinished.delete(objectId);
        const message = Buffer.concat(parts);
        this.#unfinishedBytes -= message.length;
        if (message.length >= MESSAGE_HEADER_BYTES) messages.push(readMessage(message));
      } else {
        this.#unfinished.set(objectId, parts);
      }
      if (this.#unfinishedBytes > MAX_UNFINISHED_BYTES) {
        throw new Error(`The host sends a message of more than ${MAX_UNFINISHED_BYTES} bytes.`);
      }
    }
    return messages;
  }
}

function readMessage(message: Buffer): ReceivedMessage {
  return {
    type: message.readUInt32LE(4),
    data: message.toString('utf8', MESSAGE_HEADER_BYTES).replace(/^\uFEFF/, ''),
  };
}
