import type { UiMessage } from '@tovrel/shared/chatView.ts';
import { memo, useRef } from 'react';
import { useOncePerFrame } from '../useOncePerFrame.ts';
import { MarkdownBlockView } from './MarkdownBlockView.tsx';
import { splitMarkdownBlocks } from './splitMarkdownBlocks.ts';
import './markdown.css';

const readText = ({ content, streaming = false }: UiMessage) => ({ content, streaming });

/** An answer as Markdown. While it streams, only its last block is parsed, and at most once a frame. */
export const AssistantText = memo(function AssistantText({ msg }: { msg: UiMessage }) {
  const root = useRef<HTMLDivElement>(null);
  const { content, streaming } = useOncePerFrame(msg, readText, root);
  return (
    <div ref={root} className="chat-markdown selectable" data-streaming={streaming || undefined}>
      {splitMarkdownBlocks(content, !streaming).map((block, index) => (
        <MarkdownBlockView key={index} {...block} />
      ))}
    </div>
  );
});
