/*
 * Tracks which prompt is dragged and the slot it would fall into. startDrag sets the id, which
 * makes an effect listen on the window and scroll the stack; a drop calls onMove and then endDrag
 * clears the state. The caller must attach the stack ref to the list, whose children are measured
 * as the cards.
 */
import type { QueuedPrompt } from '@tovrel/shared/desktop/chats.ts';
import { type DragEvent as ReactDragEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { computeDropIndexByClientY, indexAfterDrop } from './dropSlots.ts';

const AUTO_SCROLL_STEP_PX = 4;

/** The drag of a queued prompt. While it lasts the whole window takes part, so that it need not end on the stack. */
export function useQueueDrag(
  items: readonly QueuedPrompt[],
  onMove: (item: QueuedPrompt, toIndex: number) => void,
) {
  const stack = useRef<HTMLOListElement>(null);
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [slot, setSlot] = useState<number | null>(null);
  // Looked up by id at each render, so the index stays right when the queue changes during a drag.
  // If the prompt leaves the queue, this is -1 and the drag counts as over.
  const fromIndex = items.findIndex(({ id }) => id === draggedId);
  const isDragging = fromIndex !== -1;

  const endDrag = () => {
    setDraggedId(null);
    setSlot(null);
  };
  // Sees the latest items and onMove, although the effect below runs again only when isDragging
  // changes. A card from index 1 dropped into slot 3 goes to index 2.
  const drop = useEffectEvent((target: number | null) => {
    if (target !== null) onMove(items[fromIndex], indexAfterDrop(fromIndex, target));
    endDrag();
  });

  useEffect(() => {
    const element = stack.current;
    if (!isDragging || !element) return;
    // The last slot within reach. A drop far from the stack still uses it, while the shown mark is
    // already gone.
    let lastSlot: number | null = null;
    let direction = 0;
    let frame = requestAnimationFrame(function scroll() {
      element.scrollTop += direction * AUTO_SCROLL_STEP_PX;
      frame = requestAnimationFrame(scroll);
    });
    const onDragOver = (event: DragEvent) => {
      // Without this the browser would not allow a drop here.
      event.preventDefault();
      const box = element.getBoundingClientRect();
      const cards = [...element.children].map((card) => card.getBoundingClientRect());
      const shown = computeDropIndexByClientY(event.clientY, box, cards);
      // 1 below the stack, -1 above it and 0 beside or inside it, which stops the scrolling.
      direction = Number(event.clientY > box.bottom) - Number(event.clientY < box.top);
      lastSlot = shown ?? lastSlot;
      setSlot(shown);
    };
    const onDrop = (event: DragEvent) => {
      event.preventDefault();
      drop(lastSlot);
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener('dragenter', onDragOver, options);
    addEventListener('dragover', onDragOver, options);
    addEventListener('drop', onDrop, options);
    return () => {
      listening.abort();
      cancelAnimationFrame(frame);
    };
  }, [isDragging]);

  const startDrag = ({ dataTransfer }: ReactDragEvent, id: string) => {
    dataTransfer.effectAllowed = 'move';
    dataTransfer.setData('text/plain', id);
    // The browser gives a drag up when its source changes shape within this event.
    requestAnimationFrame(() => setDraggedId(id));
  };
  return { stack, isDragging, draggedId, slot: isDragging ? slot : null, startDrag, endDrag };
}
