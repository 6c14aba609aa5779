/*
 * Draws a minor step as one line whose body, where it may open, is the step's output. Default
 * steps, reasoning and compaction share one component and differ in whether they open, sweep while
 * streaming or are held open. The expanded flag comes from the owner when there is one, and a
 * forced opening is reported there too, so reasoning stays open after its stream ends.
 */
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { showLife } from '../../shell/kit/showLife.ts';
import { Chevron, type MessageBannerProps } from './Banner.tsx';
import { Output } from './Output.tsx';
import { shortenSubToolTitle } from './stepDescriptions.ts';
import { useBannerSelection } from './useBannerSelection.ts';
import { useControllableBoolean } from './useControllableBoolean.ts';

const LEVEL_TONES = { info: 'neutral', warning: 'warning', error: 'danger' } as const;
/** A longer title may be cut by the panel's width. */
const TOOLTIP_FROM_LENGTH = 30;

interface SubToolBannerProps extends MessageBannerProps {
  variant?: 'default' | 'reasoning' | 'compaction';
}

/** A small step as one quiet line. Reasoning is held open while it streams; a compaction never opens. */
export const SubToolBanner = observer(function SubToolBanner({
  msg,
  variant = 'default',
  ...flag
}: SubToolBannerProps) {
  const texts = useTexts().chat.banners;
  // `tabName` must be taken before `subToolHint`, whose default reads it; a given hint replaces
  // the tab's.
  const {
    subToolTitle,
    tabName,
    subToolHint = tabName && texts.on(tabName),
    subToolLevel = 'info',
  } = msg.metadata ?? {};
  const title = subToolTitle || texts.subTool;
  const opens = variant !== 'compaction';
  const sweeps = variant !== 'default' && msg.streaming === true;
  const isHeldOpen = variant === 'reasoning' && msg.streaming === true;
  const [expanded, setExpanded] = useControllableBoolean(flag.expanded, isHeldOpen, flag.onExpandedChange);
  // Without a dependency list this runs after each render, so a flag that says closed is set back
  // to true while reasoning streams. Once the owner's flag is true, it does nothing.
  useEffect(() => {
    if (isHeldOpen && flag.expanded !== true) setExpanded(true);
  });

  // A click while the step is held open asks for true again, so it cannot close the body in
  // mid-stream.
  return (
    <div
      className="chat-step"
      data-tone={LEVEL_TONES[subToolLevel]}
      title={title.length > TOOLTIP_FROM_LENGTH ? title : undefined}
      {...useBannerSelection()}
    >
      <button
        type="button"
        className="chat-step__header"
        disabled={!opens}
        aria-expanded={opens ? expanded : undefined}
        onClick={() => setExpanded(isHeldOpen || !expanded)}
      >
        <span
          className="chat-step__title truncate"
          data-sweep={sweeps || undefined}
          ref={sweeps ? showLife : undefined}
        >
          {shortenSubToolTitle(title)}
        </span>
        {opens && subToolHint && <span className="chat-step__hint truncate">{subToolHint}</span>}
        {opens && <Chevron expanded={expanded} />}
      </button>
      {expanded && (
        <div className="chat-step__body" data-follows-end={isHeldOpen || undefined}>
          <Output msg={msg} />
        </div>
      )}
    </div>
  );
});

export function ReasoningBanner(props: MessageBannerProps) {
  return <SubToolBanner {...props} variant="reasoning" />;
}

/**
 * With no flags passed on, the expanded state stays at its closed default.
 */
export function CompactionBanner({ msg }: { msg: UiMessage }) {
  return <SubToolBanner msg={msg} variant="compaction" />;
}
