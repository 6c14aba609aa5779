/*
 * Lists the waiting prompts as cards in the order of the items it is given. Dragging and the
 * keyboard both end in onMove, and the new order shows once the items change. The drag's state
 * reaches the stylesheet through data attributes on the list and its cards.
 */
import type { QueuedPrompt } from '@tovrel/shared/desktop/chats.ts';
import { GripVertical, Pencil } from 'lucide-react';
import type { ComponentProps, KeyboardEvent } from 'react';
import { Badge } from '../../shell/kit/Badge.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { MentionContent } from '../mentions/MentionContent.tsx';
import { useQueueDrag } from './useQueueDrag.ts';
import './queue.css';

interface QueueManagerProps {
  items: readonly QueuedPrompt[];
  isRunning: boolean;
  editLabel: string;
  /**
   * toIndex is the index after the move. It is not clamped for the keyboard, so at the ends it can
   * be -1 or items.length.
   */
  onMove(item: QueuedPrompt, toIndex: number): void;
  onEdit(item: QueuedPrompt): void;
}

/** The prompts that wait, the next one on top. A card is moved by dragging, or by Alt and an arrow key. */
export function QueueManager({ items, isRunning, editLabel, onMove, onEdit }: QueueManagerProps) {
  const drag = useQueueDrag(items, onMove);
  const moveByKey = (event: KeyboardEvent, index: number) => {
    // Other keys give undefined and are left alone, as are the arrows without Alt.
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step || !event.altKey) return;
    event.preventDefault();
    onMove(items[index], index + step);
  };
  // A slot equal to items.length has no card behind it, so the list itself carries that mark.
  // zIndex falls from top to bottom: three cards get 3, 2 and 1.
  return (
    <ol
      ref={drag.stack}
      className="chat-queue"
      data-running={isRunning || undefined}
      data-dragging={drag.isDragging || undefined}
      data-drop-at-end={drag.slot === items.length || undefined}
    >
      {items.map((item, index) => (
        <QueueCard
          key={item.id}
          item={item}
          editLabel={editLabel}
          onEdit={() => onEdit(item)}
          style={{ zIndex: items.length - index }}
          data-dragged={item.id === drag.draggedId || undefined}
          data-drop-before={index === drag.slot || undefined}
          onDragStart={(event) => drag.startDrag(event, item.id)}
          onDragEnd={drag.endDrag}
          onKeyDown={(event) => moveByKey(event, index)}
        />
      ))}
    </ol>
  );
}

interface QueueCardProps extends ComponentProps<'li'> {
  item: QueuedPrompt;
  editLabel: string;
  onEdit(): void;
}

/**
 * The remaining props go onto the li, so the drag and key handlers sit on the draggable element
 * itself.
 */
function QueueCard({ item, editLabel, onEdit, ...card }: QueueCardProps) {
  return (
    <li className="chat-queue__card" draggable {...card}>
      <GripVertical />
      <span className="chat-queue__text truncate">
        <span className="mono">$ </span>
        <MentionContent text={item.content} />
      </span>
      {item.images && <Badge>+{item.images.length} image</Badge>}
      <IconButton icon={Pencil} size="xs" label={editLabel} onClick={onEdit} />
    </li>
  );
}
