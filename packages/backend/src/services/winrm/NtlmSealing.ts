import { createHash, createHmac } from 'node:crypto';
import { Rc4 } from './rc4.ts';

const SIGNATURE_VERSION = 1;
const SIGNATURE_BYTES = 16;

type Direction = 'client-to-server' | 'server-to-client';

/** Seals what a client says after its NTLM login, and opens what it hears; each message counts in its order. */
export class NtlmSealing {
  readonly #sent: SealedStream;
  readonly #received: SealedStream;

  constructor(sessionKey: Buffer) {
    this.#sent = new SealedStream(sessionKey, 'client-to-server');
    this.#received = new SealedStream(sessionKey, 'server-to-client');
  }

  seal(text: Buffer): { signature: Buffer; sealed: Buffer } {
    const sealed = this.#sent.cipher.update(text);
    return { signature: this.#sent.sign(text), sealed };
  }

  /** Fails unless the message is the server's next one, word for word. */
  open(signature: Buffer, sealed: Buffer): Buffer {
    const text = this.#received.cipher.update(sealed);
    if (!this.#received.sign(text).equals(signature)) {
      throw new Error('The host’s answer was changed on its way here.');
    }
    return text;
  }
}

class SealedStream {
  readonly cipher: Rc4;
  readonly #signingKey: Buffer;
  #sequence = 0;

  constructor(sessionKey: Buffer, direction: Direction) {
    const keyFor = (purpose: 'signing' | 'sealing') => {
      const purposeText = `session key to ${direction} ${purpose} key magic constant\0`;
      return createHash('md5').update(sessionKey).update(purposeText).digest();
    };
    this.cipher = new Rc4(keyFor('sealing'));
    this.#signingKey = keyFor('signing');
  }

  /** Of a message that has just passed the cipher, whose stream goes on with its checksum. */
  sign(text: Buffer): Buffer {
    const signature = Buffer.alloc(SIGNATURE_BYTES);
    signature.writeUInt32LE(SIGNATURE_VERSION, 0);
    signature.writeUInt32LE(this.#sequence++, 12);
    const checksum = createHmac('md5', this.#signingKey).update(signature.subarray(12)).update(text).digest();
    this.cipher.update(checksum.subarray(0, 8)).copy(signature, 4);
    return signature;
  }
}
