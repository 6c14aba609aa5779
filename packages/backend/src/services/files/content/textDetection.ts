import { extname } from 'node:path';
import type { TextFileEncoding } from '@tovrel/shared/terminals/files.ts';
import { looksBinary } from '../../../util/disk/looksBinary.ts';

const BINARY_EXTENSIONS: ReadonlySet<string> = new Set(
  '.png .jpg .jpeg .gif .webp .bmp .ico .svg .avif .pdf .zip .tar .gz .7z .exe .bin'.split(' '),
);

const UTF16_SAMPLE_BYTES = 512;

const BYTE_ORDER_MARK = '\ufeff';

export type Utf16Encoding = 'utf16le' | 'utf16be';

/** Whether a file is not to be opened as text: by its name, else by its first bytes. */
export function isLikelyBinary(path: string, bytes: Uint8Array): boolean {
  if (BINARY_EXTENSIONS.has(extname(path).toLowerCase())) return true;
  // Every other byte of plain UTF-16 text is zero, so this comes before the search for zeros.
  if (detectUtf16Encoding(bytes)) return false;
  return looksBinary(bytes);
}

/** The UTF-16 form of a text, by its byte-order mark or by where its zero bytes stand. */
export function detectUtf16Encoding(bytes: Uint8Array): Utf16Encoding | undefined {
  if (startsWith(bytes, [0xff, 0xfe])) return 'utf16le';
  if (startsWith(bytes, [0xfe, 0xff])) return 'utf16be';

  const length = Math.min(UTF16_SAMPLE_BYTES, bytes.length - (bytes.length % 2));
  if (length < 4) return undefined;
  const even = { zeros: 0, letters: 0 };
  const odd = { zeros: 0, letters: 0 };
  for (let index = 0; index < length; index++) {
    const byte = bytes[index]!;
    const position = index % 2 === 0 ? even : odd;
    if (byte === 0) position.zeros++;
    if (isAsciiTextLikeByte(byte)) position.letters++;
  }
  const pairs = length / 2;
  const isText = (high: typeof even, low: typeof even) =>
    high.zeros / pairs > 0.3 && low.zeros / pairs < 0.1 && low.letters / pairs > 0.6;
  if (isText(odd, even)) return 'utf16le';
  if (isText(even, odd)) return 'utf16be';
  return undefined;
}

/** Undefined for plain UTF-8. */
export function detectFileEncoding(bytes: Uint8Array): TextFileEncoding | undefined {
  if (startsWith(bytes, [0xef, 0xbb, 0xbf])) return 'utf8-bom';
  const utf16 = detectUtf16Encoding(bytes);
  const hasMark = startsWith(bytes, [0xff, 0xfe]) || startsWith(bytes, [0xfe, 0xff]);
  return utf16 && (hasMark ? `${utf16}-bom` : utf16);
}

/** The way back from `decodeTextBytes`. */
function encodeText(text: string, encoding: TextFileEncoding): Uint8Array {
  const lacksMark = encoding.endsWith('-bom') && text !== '' && !text.startsWith(BYTE_ORDER_MARK);
  const marked = lacksMark ? BYTE_ORDER_MARK + text : text;
  const bytes = Buffer.from(marked, encoding === 'utf8-bom' ? 'utf8' : 'utf16le');
  return encoding.startsWith('utf16be') ? bytes.swap16() : bytes;
}

/**
 * A text as a file holds it that keeps its encoding, which is that of `oldBytes` unless another is given. Fails where the text
 * has U+FFFD for what the file holds in an encoding that nobody knows: each such letter would be lost.
 */
export function encodeOver(
  filePath: string,
  text: string,
  oldBytes: Uint8Array | undefined,
  fileEncoding?: TextFileEncoding,
): string | Uint8Array {
  if (oldBytes && text.includes('\ufffd') && !decodesWithoutLoss(oldBytes)) {
    throw new Error(
      `File is neither UTF-8 nor UTF-16, and writing this text would garble it: ${filePath}. A command can change a part and leave the rest as it is, such as sed with LC_ALL=C.`,
    );
  }
  const encoding = fileEncoding ?? (oldBytes && detectFileEncoding(oldBytes));
  return encoding ? encodeText(text, encoding) : text;
}

/** The text of a file in UTF-8 or UTF-16, without its byte-order mark. */
export function decodeTextBytes(bytes: Uint8Array, { fatal = false } = {}): string {
  const encoding = detectUtf16Encoding(bytes);
  // A last odd byte is half a character that will never be whole.
  const decodable = encoding ? bytes.subarray(0, bytes.length - (bytes.length % 2)) : bytes;
  return new TextDecoder(encoding && (encoding === 'utf16be' ? 'utf-16be' : 'utf-16le'), { fatal }).decode(
    decodable,
  );
}

/** False when `decodeTextBytes` has to put U+FFFD in the place of bytes, as in a Latin-1 or GBK file, or drops one. */
export function decodesWithoutLoss(bytes: Uint8Array): boolean {
  if (bytes.length % 2 === 1 && detectUtf16Encoding(bytes)) return false;
  try {
    decodeTextBytes(bytes, { fatal: true });
    return true;
  } catch {
    return false;
  }
}

export function isAsciiTextLikeByte(byte: number): boolean {
  return byte === 9 || byte === 10 || byte === 13 || (byte >= 32 && byte <= 126);
}

function startsWith(bytes: Uint8Array, mark: readonly number[]): boolean {
  return mark.every((byte, index) => bytes[index] === byte);
}
