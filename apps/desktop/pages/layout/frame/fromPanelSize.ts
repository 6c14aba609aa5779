import { computed } from 'mobx';
import type { LayoutStore } from '../store/LayoutStore.ts';
import type { LayoutViewport } from '../tree/geometry.ts';

/**
 * What `decide` makes of a panel's size, which is 0 by 0 until the workspace is measured. The observer that calls
 * this is redrawn when the answer changes, not with every pixel that a divider moves.
 */
export function fromPanelSize<Answer>(
  layout: LayoutStore,
  panelId: string,
  decide: (size: LayoutViewport) => Answer,
): Answer {
  return computed(() => decide(layout.getPanelRect(panelId) ?? { width: 0, height: 0 })).get();
}
