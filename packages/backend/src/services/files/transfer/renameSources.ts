import { forEachUntilFailure } from '../../../util/async/forEachUntilFailure.ts';
import type { PlanOptions, TransferRootPlan } from './planning/TransferPlan.ts';
import { isOneDirectory, isOneLogin, REQUESTS_AT_ONCE } from './transferSides.ts';

/**
 * Moves entries within one machine as they are: with their owners, times and links, and at once. Answers false, with
 * everything back in its place, where the machine cannot do so for all of them, as between two disks.
 */
export async function renameSources(
  roots: readonly TransferRootPlan[],
  { terminals, source, target, targetDirectory, cancellation }: PlanOptions,
): Promise<boolean> {
  if (!isOneLogin(terminals, source, target) || roots.some((root) => root.targetAlreadyExisted)) return false;
  // One address may lead to several machines.
  const isOneMachine =
    source.terminalId === target.terminalId ||
    (await isOneDirectory(terminals, [target, targetDirectory], [source, targetDirectory]).catch(
      () => false,
    ));
  if (!isOneMachine) return false;
  cancellation.check();
  const renamed: TransferRootPlan[] = [];
  try {
    await forEachUntilFailure(roots, REQUESTS_AT_ONCE, async (root) => {
      await terminals.renamePath(source.terminalId, root.node.sourcePath, root.targetPath);
      renamed.push(root);
    });
    return true;
  } catch {
    await forEachUntilFailure(renamed, REQUESTS_AT_ONCE, ({ node, targetPath }) =>
      terminals.renamePath(source.terminalId, targetPath, node.sourcePath),
    );
    return false;
  }
}
