/*
 * Draws the handles between neighbouring children of each split and turns pointer and key input
 * into new split sizes. The tree is flattened into its splits, and the store's rectangles place a
 * divider at the leading edge of each child but the first. A press records position and sizes,
 * later moves are measured against that record, and losing the pointer capture ends it. Both
 * inputs meet in one function that passes percentages to the layout store.
 */
import { sum } from '@tovrel/shared/util/statistics.ts';
import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, type PointerEvent, useEffect, useState } from 'react';
import type { AppStore } from '../../stores/AppStore.ts';
import { type LayoutRect, snapToPixels } from '../tree/geometry.ts';
import type { LayoutNode, SplitNode } from '../tree/LayoutTree.ts';
import { moveDivider } from '../tree/minimumSizes.ts';

/** In percentage points of the split. */
const KEY_STEP = 2;

/** One handle between each two neighbours of every split. */
export const SplitDividers = observer(function SplitDividers({ store }: { store: AppStore }) {
  const { tree, geometry } = store.layout;
  return listSplits(tree.root).flatMap((split) =>
    split.children.slice(1).map(({ id }, index) => {
      // As slice(1) drops the first child, index already points to the child before the divider:
      // among A, B, C the divider keyed by C has index 1, which is B. Without both rectangles none
      // is drawn.
      const area = geometry.nodeRects.get(split.id);
      const behind = geometry.nodeRects.get(id);
      return area && behind && <Divider key={id} {...{ store, split, index, area, behind }} />;
    }),
  );
});

function listSplits(node: LayoutNode): SplitNode[] {
  return node.type === 'panel' ? [] : [node, ...node.children.flatMap(listSplits)];
}

interface DividerProps {
  store: AppStore;
  split: SplitNode;
  /** Of the child before the divider. */
  index: number;
  /** The rectangles of the split, and of the child behind the divider. */
  area: LayoutRect;
  behind: LayoutRect;
}

const Divider = observer(function Divider({ store, split, index, area, behind }: DividerProps) {
  const { layout } = store;
  // Every move is reckoned from the press, so panels that were pushed aside come back as the hand does.
  const [press, setPress] = useState<{ at: number; sizes: readonly number[] } | null>(null);
  // The press is set once and not on each move, so writes stay held for the whole drag. The
  // cleanup also runs on unmount, which releases them if the divider vanishes while held.
  useEffect(() => {
    if (!press) return;
    layout.persistence.holdWrites();
    return layout.persistence.releaseWrites;
  }, [press, layout]);

  const isRow = split.direction === 'horizontal';
  const along = (event: PointerEvent) => (isRow ? event.clientX : event.clientY);
  const move = (sizes: readonly number[], delta: number) =>
    layout.setSplitSizes(
      split.id,
      moveDivider(sizes, layout.getChildMinSizePercentages(split), index, delta),
    );
  const onKeyDown = (event: KeyboardEvent) => {
    const [back, forth] = isRow ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    // Home and End ask for the full length of the split and leave the limit to moveDivider. Other
    // keys give undefined and return before preventDefault, so Tab still moves the focus.
    const delta = { [back]: -KEY_STEP, [forth]: KEY_STEP, Home: -100, End: 100 }[event.key];
    if (!delta) return;
    event.preventDefault();
    move(split.sizes, delta);
  };

  const { left, top, width, height } = snapToPixels(behind);
  return (
    <hr
      className="split-divider"
      style={isRow ? { left, top, height } : { left, top, width }}
      tabIndex={0}
      aria-label={store.i18n.t.layout.resizePanels}
      aria-orientation={isRow ? 'vertical' : 'horizontal'}
      aria-valuenow={Math.round(sum(split.sizes.slice(0, index + 1)))}
      data-held={press ? true : undefined}
      onKeyDown={onKeyDown}
      // The terminal or composer that has the keyboard keeps it.
      onMouseDown={(event) => event.preventDefault()}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        // With the capture, moves keep arriving here when the pointer outruns the thin handle, and
        // its loss covers both release and cancellation.
        event.currentTarget.setPointerCapture(event.pointerId);
        setPress({ at: along(event), sizes: split.sizes });
      }}
      onPointerMove={(event) => {
        // In a row 800 px wide, a press at 400 moved to 440 gives 40 / 800 * 100 = 5 percentage
        // points, applied to the sizes at the press.
        if (press) move(press.sizes, ((along(event) - press.at) / (isRow ? area.width : area.height)) * 100);
      }}
      onLostPointerCapture={() => setPress(null)}
    />
  );
});
