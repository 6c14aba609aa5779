/*
 * Asks the user to allow or deny a command and passes the answer to the owner with the message's
 * id. The banner keeps no record of the answer: `isAnswering` and the decision in the metadata
 * come back as props and lock the buttons.
 */
import { splitHiddenCharacters } from '@tovrel/shared/chat/splitHiddenCharacters.ts';
import type { ApprovalDecision } from '@tovrel/shared/desktop/agent.ts';
import { Shield } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { MouseEvent } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Button } from '../../shell/kit/Button.tsx';
import { useQuestion } from '../../shell/kit/useQuestion.ts';
import { Banner, CommandLine, type MessageBannerProps } from './Banner.tsx';

interface AskBannerProps extends MessageBannerProps {
  labels: Record<'allow' | 'deny' | 'allowed' | 'denied', string>;
  /** An answer is on its way. */
  isAnswering: boolean;
  onDecision(messageId: string, decision: ApprovalDecision): void;
}

/** Shows the very command that will run: whole, with nothing in it invisible, and the buttons only after its end. */
export const AskBanner = observer(function AskBanner({
  msg,
  labels,
  isAnswering,
  onDecision,
  ...flag
}: AskBannerProps) {
  // An undefined `decision` means that the question is still open.
  const { toolName = 'Command', tabName, decision } = msg.metadata ?? {};
  // The command's text is part of the question, so readiness belongs to this text and not just to
  // the banner. `place` is attached to the row of answers under the command.
  const { isReady, place, refuseEarlyClick } = useQuestion('unasked', msg.content);
  // Builds the props that both buttons share. `deaf` covers the time before the question is ready,
  // `disabled` the time after an answer: once 'deny' is recorded, both buttons are disabled and
  // the label for denied stands beside them. An early click meets `refuseEarlyClick` on the row
  // first, in the capture phase.
  const answer = (given: ApprovalDecision) => ({
    deaf: !isReady,
    disabled: isAnswering || decision !== undefined,
    onClick(event: MouseEvent) {
      // Keeps the click on an answer from also reaching handlers on the elements around it.
      event.stopPropagation();
      onDecision(msg.id, given);
    },
  });
  return (
    <Banner
      {...flag}
      kind="ask"
      tone="warning"
      icon={<Shield />}
      label={useTexts().chat.banners.ask}
      target={toolName}
      tabName={tabName}
    >
      <CommandLine>
        {splitHiddenCharacters(msg.content).map(({ text, isCode }, index) =>
          isCode ? <mark key={index}>{text}</mark> : text,
        )}
      </CommandLine>
      <div ref={place} role="none" className="chat-banner__answers" onClickCapture={refuseEarlyClick}>
        <Button size="sm" {...answer('deny')}>
          {labels.deny}
        </Button>
        <Button size="sm" variant="primary" {...answer('allow')}>
          {labels.allow}
        </Button>
        {decision && <span>{decision === 'allow' ? labels.allowed : labels.denied}</span>}
      </div>
    </Banner>
  );
});
