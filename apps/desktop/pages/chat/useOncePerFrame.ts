import { reaction, untracked } from 'mobx';
import { type RefObject, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * What `read` takes from an observable record that streams, renewed at most once a frame. A selection inside `root`
 * outlives the renewal, though the browser drops it when the text under it is replaced by a longer one.
 */
export function useOncePerFrame<Source, Value>(
  source: Source,
  read: (source: Source) => Value,
  root: RefObject<HTMLElement | null>,
): Value {
  const [value, setValue] = useState(() => untracked(() => read(source)));
  useEffect(() => {
    let frame = 0;
    const renew = () => {
      frame = 0;
      keepingSelection(root.current, () => flushSync(() => setValue(read(source))));
    };
    const schedule = () => {
      frame ||= requestAnimationFrame(renew);
    };
    // At once too: a chunk may have come between the first drawing and this effect.
    const stop = reaction(() => read(source), schedule, { fireImmediately: true });
    return () => {
      stop();
      cancelAnimationFrame(frame);
    };
  }, [source, read, root]);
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
