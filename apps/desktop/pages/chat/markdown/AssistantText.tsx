import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { observer } from 'mobx-react-lite';
import { memo, useRef, useState } from 'react';
import { showLife } from '../../shell/kit/showLife.ts';
import { useOncePerFrame } from '../useOncePerFrame.ts';
import { MarkdownBlockView } from './MarkdownBlockView.tsx';
import { createMarkdownSplitter, type MarkdownBlock } from './splitMarkdownBlocks.ts';
import './markdown.css';

/** Blocks stand in sections of this many, so that neither React nor the layout walks all of them for each chunk. */
const SECTION_LENGTH = 24;

const readContent = ({ content }: UiMessage) => content;

/** An answer as Markdown. While it streams, only its last block is parsed, and at most once a frame. */
export const AssistantText = observer(function AssistantText({ msg }: { msg: UiMessage }) {
  const root = useRef<HTMLDivElement>(null);
  const content = useOncePerFrame(msg, readContent, root);
  const { streaming = false } = msg;
  // One parse of a finished text is cheaper than many; one that has streamed here keeps its blocks, and a selection.
  const [cameWhole] = useState(!streaming);
  const [split] = useState(createMarkdownSplitter);
  const blocks = cameWhole ? [{ text: content }] : split(content, !streaming);
  const sections = Array.from({ length: Math.ceil(blocks.length / SECTION_LENGTH) || 1 }, (_, index) =>
    blocks.slice(index * SECTION_LENGTH, (index + 1) * SECTION_LENGTH),
  );
  return (
    <div ref={root} className="chat-markdown selectable">
      {sections.map((section, index) => (
        <Section key={index} blocks={section} streaming={streaming && index === sections.length - 1} />
      ))}
    </div>
  );
});

/** A part of an answer that has come whole. */
export function AnswerPart({ blocks }: { blocks: readonly MarkdownBlock[] }) {
  return (
    <div className="chat-markdown selectable">
      <Section blocks={blocks} streaming={false} />
    </div>
  );
}

const Section = memo(
  function Section({ blocks, streaming }: { blocks: readonly MarkdownBlock[]; streaming: boolean }) {
    return (
      <div
        className="chat-markdown__section"
        data-streaming={streaming || undefined}
        ref={streaming ? showLife : undefined}
      >
        {blocks.map((block, index) => (
          <MarkdownBlockView key={index} text={block.text} language={block.language} />
        ))}
      </div>
    );
  },
  (before, after) =>
    before.streaming === after.streaming &&
    before.blocks.length === after.blocks.length &&
    before.blocks.every(
      ({ text, language }, at) => text === after.blocks[at].text && language === after.blocks[at].language,
    ),
);
