/*
 * Shows a command that runs or has ended, with its output, its outcome and a button to stop
 * waiting for it. The look and the button both follow from the message's metadata: exit code,
 * `isNowait`, and whether the end went unseen. Pressing the button sends a reply to the agent; the
 * message itself is not changed here, so the banner moves on when new metadata arrives.
 */
import { type UiMessageMetadata, unseenEndOf } from '@tovrel/shared/chat/chatView.ts';
import { Check, CircleQuestionMark, CircleX, FastForward, LoaderCircle } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { MouseEvent } from 'react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Button } from '../../shell/kit/Button.tsx';
import { Spinner } from '../../shell/kit/Spinner.tsx';
import { succeeds } from '../chatLog.ts';
import { Banner, CommandLine, type MessageBannerProps } from './Banner.tsx';
import { Output } from './Output.tsx';
import { getAwaitedLine } from './stepDescriptions.ts';
import { useControllableBoolean } from './useControllableBoolean.ts';

interface CommandBannerProps extends MessageBannerProps {
  isSkipping?: boolean;
  onSkippingChange?(isSkipping: boolean): void;
}

export const CommandBanner = observer(function CommandBanner(props: CommandBannerProps) {
  const { msg, isSkipping: ownerSkipping, onSkippingChange, ...flag } = props;
  const { exitCode, isNowait, tabName } = msg.metadata ?? {};
  const unseen = unseenEndOf(msg.metadata);
  const texts = useTexts().chat.banners;
  const [isSkipping, setSkipping] = useControllableBoolean(ownerSkipping, false, onSkippingChange);

  // The button shows its loading state at once, before the agent has answered. If the reply fails
  // the state is taken back, so that the user can try again. After a success it stays set, and the
  // button disappears once an exit code arrives.
  const skipWait = async (event: MouseEvent) => {
    event.stopPropagation();
    setSkipping(true);
    // The id known to the backend is preferred, with the message's own id as the fallback.
    const reply = () => korvash.agent.replyMessage(msg.backendMessageId ?? msg.id, { type: 'SKIP_WAIT' });
    if (!(await succeeds('Failed to skip wait:', reply))) setSkipping(false);
  };
  const awaitedLine = getAwaitedLine(msg, texts);
  // The awaited line takes precedence; the text about an unseen end appears only without one.
  const info = awaitedLine ?? (unseen && texts.unseenEnds[unseen]);
  // Offered only while there is no exit code and the command is one that is waited for. An exit
  // code of 0 counts as an end too, hence the comparison with undefined. An unseen end hides the
  // button as well, further down.
  const skip = exitCode === undefined && !isNowait && (
    <Button
      variant="ghost"
      size="xs"
      icon={FastForward}
      title={awaitedLine ? texts.giveUpHint : texts.skipWaitHint}
      loading={isSkipping}
      onClick={skipWait}
    >
      {texts.skipWait}
    </Button>
  );
  return (
    <Banner
      {...flag}
      {...lookOf(msg.metadata, texts)}
      kind="command"
      label={isNowait ? texts.runAsync : texts.run}
      tabName={tabName}
      aside={
        <>
          {info && (
            <span className="chat-banner__info truncate" title={info}>
              {info}
            </span>
          )}
          {!unseen && skip}
        </>
      }
    >
      <CommandLine>{msg.content}</CommandLine>
      {!isNowait && (
        <div className="chat-banner__output">
          <Output msg={msg} />
        </div>
      )}
    </Banner>
  );
});

/**
 * Picks tone and icon, and the order of the tests matters. An unseen end is checked first, since
 * without an exit code such a command would otherwise get the spinner of a running one. For the
 * rest, no exit code gives the spinner, 0 the check mark, and any other code, such as 1, the
 * danger look.
 */
function lookOf(metadata: UiMessageMetadata | undefined, texts: TranslationTable['chat']['banners']) {
  const unseen = unseenEndOf(metadata);
  if (unseen === 'went-on') return { tone: 'accent', icon: <LoaderCircle /> } as const;
  if (unseen) return { tone: 'neutral', icon: <CircleQuestionMark /> } as const;
  if (metadata?.exitCode === undefined) return { tone: 'accent', icon: <Spinner /> } as const;
  if (metadata.exitCode === 0)
    return { tone: 'success', icon: <Check role="img" aria-label={texts.done} /> } as const;
  return { tone: 'danger', icon: <CircleX role="img" aria-label={texts.failed} /> } as const;
}
