import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** What axe finds serious or critical on a page as it stands, or `within` a selector, one line an element. */
export async function seriousViolations(page: Page, within = 'html'): Promise<string[]> {
  // Evaluated, because the page's content security policy lets no script tag in.
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate(async (within) => {
    // Halfway through a fade every contrast is too weak.
    for (const animation of document.getAnimations()) {
      if (animation.effect?.getComputedTiming().iterations !== Number.POSITIVE_INFINITY) animation.finish();
    }
    return (globalThis as unknown as { axe: typeof axe }).axe.run(within, { resultTypes: ['violations'] });
  }, within);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id} at ${node.target}: ${node.failureSummary}`));
}
