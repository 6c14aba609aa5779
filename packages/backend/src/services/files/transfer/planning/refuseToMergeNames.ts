import { draftName } from '../../../../util/disk/draftName.ts';
import { basenamePathForOs, joinPathForOs } from '../../osPaths.ts';
import type { PlanOptions, TransferRootPlan } from './TransferPlan.ts';

/** Fails when two entries would become one, as "A" and "a" do on a Mac, where the later replaces the earlier. */
export async function refuseToMergeNames(
  roots: readonly TransferRootPlan[],
  { terminals, target: { terminalId, os }, targetDirectory }: PlanOptions,
): Promise<void> {
  const pair = findSimilarNames(roots, os);
  if (!pair) return;
  const trial = joinPathForOs(targetDirectory, draftName(), os);
  const isCreated = await terminals.createDirectory(terminalId, trial).then(
    () => true,
    // A directory below may still be writable.
    () => false,
  );
  if (!isCreated) return;
  try {
    const [first, second] = pair.map((name) => joinPathForOs(trial, name, os));
    await terminals.createFile(terminalId, first!);
    if (!(await terminals.statFile(terminalId, second!)).exists) return;
  } finally {
    await terminals.deletePath(terminalId, trial, { recursive: true });
  }
  throw new Error(`The target cannot hold both ${pair.join(' and ')}: it takes the names for the same.`);
}

/** Two names of one directory that differ only in letter case or in how their accents are written. */
function findSimilarNames(
  roots: readonly TransferRootPlan[],
  os: PlanOptions['target']['os'],
): [string, string] | undefined {
  const directories = [roots.map(({ targetPath }) => basenamePathForOs(targetPath, os))];
  const nodes = roots.map(({ node }) => node);
  for (const { children } of nodes) {
    if (children.length > 0) directories.push(children.map(({ name }) => name));
    for (const child of children) if (child.isDirectory) nodes.push(child);
  }
  for (const names of directories) {
    const seen = new Map<string, string>();
    for (const name of names) {
      const key = name.normalize().toLowerCase();
      const similar = seen.get(key);
      if (similar !== undefined) return [similar, name];
      seen.set(key, name);
    }
  }
}
