const SAMPLE_BYTES = 4096;
const MAX_CONTROL_BYTES_SHARE = 0.3;

/** Whether a content makes no sense as single-byte or UTF-8 text; its first bytes are enough to tell. */
export function looksBinary(bytes: Uint8Array): boolean {
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  if (sample.includes(0)) return true;
  const controlBytes = sample.reduce((count, byte) => count + Number(isControlByte(byte)), 0);
  return controlBytes > sample.length * MAX_CONTROL_BYTES_SHARE;
}

function isControlByte(byte: number): boolean {
  return byte < 9 || (byte > 13 && byte < 32);
}
