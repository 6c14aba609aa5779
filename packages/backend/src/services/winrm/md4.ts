interface Round {
  mix(x: number, y: number, z: number): number;
  constant: number;
  /** The order in which the round takes the block's words. */
  order: readonly number[];
  rotations: readonly number[];
}

const ROUNDS: readonly Round[] = [
  {
    mix: (x, y, z) => (x & y) | (~x & z),
    constant: 0,
    order: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15],
    rotations: [3, 7, 11, 19],
  },
  {
    mix: (x, y, z) => (x & y) | (x & z) | (y & z),
    constant: 0x5a827999,
    order: [0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15],
    rotations: [3, 5, 9, 13],
  },
  {
    mix: (x, y, z) => x ^ y ^ z,
    constant: 0x6ed9eba1,
    order: [0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15],
    rotations: [3, 9, 11, 15],
  },
];

const BLOCK_BYTES = 64;
/** The padding's end: the message's length in bits. */
const LENGTH_BYTES = 8;

/** The MD4 digest (RFC 1320), which current cryptography libraries no longer offer; broken for any new use. */
export function md4(data: Uint8Array): Buffer {
  const state = Int32Array.of(0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476);
  const padded = pad(data);
  for (let at = 0; at < padded.length; at += BLOCK_BYTES) addBlock(state, padded.subarray(at));
  const digest = Buffer.alloc(16);
  for (const [index, word] of state.entries()) digest.writeInt32LE(word, 4 * index);
  return digest;
}

function pad(data: Uint8Array): Buffer {
  const blocks = Math.ceil((data.length + 1 + LENGTH_BYTES) / BLOCK_BYTES);
  const padded = Buffer.alloc(blocks * BLOCK_BYTES);
  padded.set(data);
  padded[data.length] = 0x80;
  padded.writeBigUInt64LE(8n * BigInt(data.length), padded.length - LENGTH_BYTES);
  return padded;
}

function addBlock(state: Int32Array, block: Buffer): void {
  let [a = 0, b = 0, c = 0, d = 0] = state;
  for (const { mix, constant, order, rotations } of ROUNDS) {
    order.forEach((word, step) => {
      const sum = (a + mix(b, c, d) + block.readInt32LE(4 * word) + constant) | 0;
      const bits = rotations[step % 4]!;
      [a, b, c, d] = [d, (sum << bits) | (sum >>> (32 - bits)), b, c];
    });
  }
  // The array's type keeps every sum within 32 bits.
  state[0]! += a;
  state[1]! += b;
  state[2]! += c;
  state[3]! += d;
}
