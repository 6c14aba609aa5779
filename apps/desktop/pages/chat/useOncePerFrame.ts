import { reaction, untracked } from 'mobx';
import { type RefObject, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * The text that `read` takes from an observable record that streams, renewed at most once a frame. A selection inside `root`
 * outlives the renewal, though the browser drops it when the text under it is replaced by a longer one.
 */
export function useOncePerFrame<Source>(
  source: Source,
  read: (source: Source) => string,
  root: RefObject<HTMLElement | null>,
): string {
  const [first] = useState(() => untracked(() => read(source)));
  const [value, setValue] = useState(first);
  useEffect(() => {
    let frame = 0;
    const renew = () => {
      frame = 0;
      keepingSelection(root.current, () => flushSync(() => setValue(read(source))));
    };
    const schedule = () => {
      frame ||= requestAnimationFrame(renew);
    };
    // A chunk may have come between the first drawing and this effect.
    const stop = reaction(() => read(source), schedule, { fireImmediately: read(source) !== first });
    return () => {
      stop();
      cancelAnimationFrame(frame);
    };
  }, [source, read, root, first]);
  return value;
}

function keepingSelection(root: HTMLElement | null, change: () => void): void {
  const selection = getSelection()!;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const isInside = root?.contains(anchorNode) || root?.contains(focusNode);
  change();
  if (!isInside || !anchorNode || !focusNode) return;
  if (selection.anchorOffset === anchorOffset && selection.focusOffset === focusOffset) return;
  if (!holdsOffset(anchorNode, anchorOffset) || !holdsOffset(focusNode, focusOffset)) return;
  selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
}

function holdsOffset(node: Node, offset: number): boolean {
  return node.isConnected && offset <= (node instanceof Text ? node.length : node.childNodes.length);
}
