import { GripVertical, Pencil } from 'lucide-react';
import type { ComponentProps, KeyboardEvent } from 'react';
import { Badge } from '../../shell/kit/Badge.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import type { ChatQueueItem } from '../../stores/chat/ChatQueueStore.ts';
import { MentionContent } from '../mentions/MentionContent.tsx';
import { useQueueDrag } from './useQueueDrag.ts';
import './queue.css';

interface QueueManagerProps {
  items: readonly ChatQueueItem[];
  isRunning: boolean;
  editLabel: string;
  onReorder(fromIndex: number, toIndex: number): void;
  onEdit(item: ChatQueueItem): void;
}

/** The prompts that wait, the next one on top. A card is moved by dragging, or by Alt and an arrow key. */
export function QueueManager({ items, isRunning, editLabel, onReorder, onEdit }: QueueManagerProps) {
  const drag = useQueueDrag(items, onReorder);
  const moveByKey = (event: KeyboardEvent, index: number) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step || !event.altKey) return;
    event.preventDefault();
    onReorder(index, index + step);
  };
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
  item: ChatQueueItem;
  editLabel: string;
  onEdit(): void;
}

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
