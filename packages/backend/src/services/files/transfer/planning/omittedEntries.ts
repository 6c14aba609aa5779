const NAMED_PATHS = 5;

/** Behind a name that is not UTF-8 there is most often a file that will be missed. */
const GARBLED = { one: 'whose name is not UTF-8', many: 'whose names are not UTF-8' };
const WITHOUT_FILE = { one: 'that leads to no file', many: 'that lead to no file' };

const reasonOf = (path: string) => (path.includes('\ufffd') ? GARBLED : WITHOUT_FILE);

/** What a copy has left out, and why. */
export function describeOmitted(paths: readonly string[]): string | undefined {
  const sentences = [...Map.groupBy(paths, reasonOf)].map(([{ one, many }, found]) => {
    const names = found.slice(0, NAMED_PATHS).join(', ') + (found.length > NAMED_PATHS ? ', …' : '');
    return found.length === 1
      ? `Left out 1 entry ${one}: ${names}`
      : `Left out ${found.length} entries ${many}: ${names}`;
  });
  return sentences.join('. ') || undefined;
}

/** A move removes its sources, so it leaves nothing out. */
export function refuseToMoveOmitted([path]: readonly string[]): void {
  if (path !== undefined) throw new Error(`Cannot move an entry ${reasonOf(path).one}: ${path}`);
}
