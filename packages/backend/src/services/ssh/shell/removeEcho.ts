/** Enough of a typed line to know its echo by. */
const START_LENGTH = 16;

/**
 * Takes the echoes of a typed line out of what a terminal has printed. Other output may stand between the characters
 * of an echo, which still follow one another.
 */
export function removeEcho(output: string, line: string): string {
  const start = output.indexOf(line.slice(0, START_LENGTH));
  if (start < 0) return output;
  let kept = output.slice(0, start);
  let position = start;
  for (let echoed = 0; echoed < line.length && position < output.length; position++) {
    if (output[position] === line[echoed]) echoed++;
    else kept += output[position];
  }
  return kept + removeEcho(output.slice(position), line);
}
