/**
 * Lays out a model in one buffer: counts, metadata entries and tensor descriptions, then padding,
 * then the raw numbers of the tensors in the order of their descriptions.
 */
export interface Tensor {
  name: string;
  shape: number[];
  values: Float32Array;
}

type Entry = string | number | { float: number } | string[] | number[];

/** A model in the format that the engine reads: GGUF, version 3. */
export function writeModelFile(entries: Record<string, Entry>, tensors: Tensor[]): Buffer {
  const head = [
    Buffer.from('GGUF'),
    uint32(3),
    uint64(tensors.length),
    uint64(Object.keys(entries).length),
    ...Object.entries(entries).flatMap(([key, entry]) => [text(key), ...writeEntry(entry)]),
  ];
  // Offsets count from the end of the padding: tensors of 64 and 32 bytes start at 0 and 64. GGUF
  // aligns each tensor to 32 bytes by default, so all but the last must fill a multiple of that.
  let offset = 0;
  for (const { name, shape, values } of tensors) {
    head.push(text(name), uint32(shape.length), ...shape.map(uint64), uint32(0), uint64(offset));
    offset += values.byteLength;
  }
  const written = Buffer.concat(head);
  // Fills up to a multiple of 32: after 100 bytes, -100 & 31 gives 28; after 96 it gives 0.
  const padding = Buffer.alloc(-written.length & 31);
  // Takes the whole underlying buffer, so values must not be a view of part of a larger one.
  return Buffer.concat([written, padding, ...tensors.map(({ values }) => Buffer.from(values.buffer))]);
}

const [UINT32, INT32, FLOAT32, STRING, ARRAY] = [4, 5, 6, 8, 9];

function writeEntry(entry: Entry): Buffer[] {
  if (typeof entry === 'string') return [uint32(STRING), text(entry)];
  if (typeof entry === 'number') return [uint32(UINT32), uint32(entry)];
  if ('float' in entry) return [uint32(FLOAT32), Buffer.from(new Float32Array([entry.float]).buffer)];
  // The first item decides the type for the whole list; an empty one counts as INT32.
  const isText = typeof entry[0] === 'string';
  const items = entry.map((item) => (typeof item === 'string' ? text(item) : uint32(item)));
  return [uint32(ARRAY), uint32(isText ? STRING : INT32), uint64(entry.length), ...items];
}

function uint32(value: number): Buffer {
  return Buffer.from(new Uint32Array([value]).buffer);
}

function uint64(value: number): Buffer {
  return Buffer.from(new BigUint64Array([BigInt(value)]).buffer);
}

function text(value: string): Buffer {
  const bytes = Buffer.from(value);
  return Buffer.concat([uint64(bytes.length), bytes]);
}
