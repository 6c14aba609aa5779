/** As many lines as are parsed or laid out again when a table or a code block grows. */
const TABLE_PIECE_LINES = 8;
const CODE_PIECE_LINES = 40;

const DELIMITER_ROW = /^\|(?: *:?-+:? *\|)+$/;

function inPieces(lines: readonly string[], length: number): string[] {
  return Array.from({ length: Math.ceil(lines.length / length) || 1 }, (_, index) =>
    lines.slice(index * length, (index + 1) * length).join('\n'),
  );
}

export function splitCode(code: string): string[] {
  return inPieces(code.split('\n'), CODE_PIECE_LINES).map((piece, index, { length }) =>
    index < length - 1 ? `${piece}\n` : piece,
  );
}

/** A block that is surely one table and nothing else, as tables of a few rows each under the same head. */
export function splitTable(text: string): string[] | undefined {
  // Raw HTML may reach from one row into another.
  if (!text.startsWith('|') || /<(?!br\s*\/?>)/.test(text)) return undefined;
  const [head, delimiter = '', ...rows] = text.split('\n');
  const columnsOf = (line: string) => line.split('|').length;
  const isTable =
    DELIMITER_ROW.test(delimiter) &&
    head.endsWith('|') &&
    !head.includes('\\') &&
    columnsOf(head) === columnsOf(delimiter) &&
    rows.every((row) => row.startsWith('|'));
  if (!isTable) return undefined;
  return inPieces(rows, TABLE_PIECE_LINES).map((piece) => `${head}\n${delimiter}\n${piece}`);
}
