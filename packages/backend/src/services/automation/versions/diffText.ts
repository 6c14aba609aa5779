import { countCommonHead } from '../../../util/countCommonHead.ts';

/** Every line of both texts, marked as kept, removed or added. Where two ways are equally short, removals come first. */
export function diffText(aText: string, bText: string, aLabel = 'a', bLabel = 'b'): string {
  const [aLines, bLines] = [aText.split('\n'), bText.split('\n')];
  // A common end must stay: cutting it off would decide ties in another way.
  const head = countCommonHead(aLines, bLines);
  const [a, b] = [aLines.slice(head), bLines.slice(head)];
  const removesFirst = planRemovals(a, b);

  const lines = [`--- ${aLabel}`, `+++ ${bLabel}`, ...aLines.slice(0, head).map((line) => ` ${line}`)];
  let [i, j] = [0, 0];
  while (i < a.length || j < b.length) {
    if (a[i] === b[j]) {
      lines.push(` ${a[i++]}`);
      j++;
    } else if (j === b.length || (i < a.length && removesFirst(i, j))) lines.push(`-${a[i++]}`);
    else lines.push(`+${b[j++]}`);
  }
  return lines.join('\n');
}

/** Works out the longest common subsequences two rows at a time and keeps one bit of each: which way to go. */
function planRemovals(a: string[], b: string[]): (i: number, j: number) => boolean {
  const numbers = new Map(b.map((line, index) => [line, index]));
  const bNumbers = Int32Array.from(b, (line) => numbers.get(line)!);
  const rowBytes = Math.ceil(b.length / 8);
  const bits = new Uint8Array(a.length * rowBytes);
  let below = new Int32Array(b.length + 1);
  let row = new Int32Array(b.length + 1);
  for (let i = a.length - 1; i >= 0; i--) {
    const line = numbers.get(a[i]!) ?? -1;
    for (let j = b.length - 1; j >= 0; j--) {
      if (line === bNumbers[j]) row[j] = below[j + 1]! + 1;
      else if (below[j]! >= row[j + 1]!) {
        row[j] = below[j]!;
        bits[i * rowBytes + (j >> 3)]! |= 1 << (j & 7);
      } else row[j] = row[j + 1]!;
    }
    [row, below] = [below, row];
  }
  return (i, j) => (bits[i * rowBytes + (j >> 3)]! & (1 << (j & 7))) !== 0;
}
