/*
 * Draws a run of tool steps as a single status line and, once opened, as an ordered list.
 * `describeStepGroup` turns all the messages into one state, text and info, and the state picks
 * the tone and icon. Each row then judges its own step with helpers from the same module, so a
 * failed step can be found in a group whose header only counts it.
 */
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { Check, CircleQuestionMark, CircleX, TriangleAlert } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Spinner } from '../../shell/kit/Spinner.tsx';
import { showLife } from '../../shell/kit/showLife.ts';
import { Chevron, type Expandable } from './Banner.tsx';
import { describeStepGroup, getStepDescription, getStepSeverity } from './stepDescriptions.ts';
import { useControllableBoolean } from './useControllableBoolean.ts';

/**
 * The keys are the states that `describeStepGroup` can return, so a new state there needs an entry
 * here.
 */
const LOOKS = {
  streaming: { tone: 'accent', icon: <Spinner /> },
  failed: { tone: 'danger', icon: <CircleX /> },
  warning: { tone: 'warning', icon: <TriangleAlert /> },
  unseen: { tone: 'neutral', icon: <CircleQuestionMark /> },
  ok: { tone: 'success', icon: <Check /> },
};

/** The tool steps between two texts as one status line, which opens to a line for each. */
export const SeamlessToolGroupBanner = observer(function SeamlessToolGroupBanner({
  messages,
  ...flag
}: Expandable & { messages: readonly UiMessage[] }) {
  // Closed at first; an owner's flag, where given, wins over the local state.
  const [expanded, setExpanded] = useControllableBoolean(flag.expanded, false, flag.onExpandedChange);
  const texts = useTexts().chat.banners;
  const { state, text, info } = describeStepGroup(messages, texts);
  const streams = state === 'streaming';
  return (
    <div className="chat-banner" data-banner="group" data-tone={LOOKS[state].tone}>
      <div className="chat-banner__header">
        <button
          type="button"
          className="chat-banner__toggle"
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        >
          {LOOKS[state].icon}
          <span className="truncate" data-sweep={streams || undefined} ref={streams ? showLife : undefined}>
            {text}
          </span>
        </button>
        {info && <span className="chat-banner__info">{info}</span>}
        <Chevron expanded={expanded} />
      </div>
      {expanded && (
        <ol className="chat-banner__body">
          {messages.map((step, index) => (
            <Step key={step.id} step={step} isLast={index === messages.length - 1} streams={streams} />
          ))}
        </ol>
      )}
    </div>
  );
});

const Step = observer(function Step({
  step,
  isLast,
  streams,
}: {
  step: UiMessage;
  isLast: boolean;
  /**
   * True while some step of the group streams, not necessarily this one; `step.streaming` marks
   * the row that is active itself.
   */
  streams: boolean;
}) {
  const { full, info } = getStepDescription(step, useTexts().chat.banners);
  const severity = getStepSeverity(step);
  // Only a good step gets a branch of the tree: three good ones draw ├, ├ and └, while a failed
  // last one draws ✕ in place of └.
  return (
    <li
      className="chat-group-step mono"
      data-severity={severity}
      data-active={step.streaming || undefined}
      aria-current={isLast && streams ? 'step' : undefined}
    >
      <span>{{ failed: '✕', warning: '!', unseen: '?', ok: isLast ? '└' : '├' }[severity]}</span>
      <pre>{full}</pre>
      {info && <span className="chat-banner__info">{info}</span>}
    </li>
  );
});
