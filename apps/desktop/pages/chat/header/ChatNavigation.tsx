/*
 * Draws the toolbar for moving through a transcript, with two separate ways of control. Previous,
 * next and latest go through handleUserNav, which changes the navigation state that the position
 * text reflects. Top and bottom call the list's handle directly and leave that state as it is.
 */
import { ArrowDown, ArrowDownToLine, ArrowLeftToLine, ArrowRightToLine, ArrowUp } from 'lucide-react';
import type { RefObject } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Button, type ButtonProps } from '../../shell/kit/Button.tsx';
import { ToolbarSeparator } from '../../shell/kit/Toolbar.tsx';
import type { ChatMessageListHandle } from '../transcript/TranscriptViewport.ts';
import type { UserNavigation } from './useUserNavigation.ts';
import './ChatNavigation.css';

/**
 * The list comes as a ref and is read only at the click, so a handle that is set later still
 * works; while it is null, top and bottom do nothing.
 */
interface ChatNavigationProps {
  navigation: UserNavigation;
  list: RefObject<ChatMessageListHandle | null>;
}

/** The strip above the transcript that leads to the user's own messages and to both ends. */
export function ChatNavigation({ navigation: { position, handleUserNav }, list }: ChatNavigationProps) {
  const texts = useTexts().chat.navigation;
  return (
    <div role="toolbar" aria-label={texts.title} className="chat-navigation">
      <Step
        icon={ArrowUp}
        mark="↑"
        title={texts.previousHint}
        aria-label={texts.previousLabel}
        onClick={() => handleUserNav('previous')}
      >
        {texts.previous}
      </Step>
      <output className="truncate tabular">{position}</output>
      <Step
        icon={ArrowDown}
        mark="↓"
        title={texts.nextHint}
        aria-label={texts.nextLabel}
        onClick={() => handleUserNav('next')}
      >
        {texts.next}
      </Step>
      <Step
        icon={ArrowDownToLine}
        mark="⇣"
        title={texts.latestHint}
        aria-label={texts.latestLabel}
        onClick={() => handleUserNav('latest')}
      >
        {texts.latest}
      </Step>
      <ToolbarSeparator />
      <Step icon={ArrowLeftToLine} mark="⇤" title={texts.topHint} onClick={() => list.current?.scrollToTop()}>
        {texts.top}
      </Step>
      <Step
        icon={ArrowRightToLine}
        mark="⇥"
        title={texts.bottomHint}
        onClick={() => list.current?.scrollToBottom()}
      >
        {texts.bottom}
      </Step>
    </div>
  );
}

/** The fonts lack most of the marks, so the icon stands in its place. */
function Step({ mark, children, ...button }: ButtonProps & { mark: string }) {
  // The mark is hidden from sight but stays in the button's text. Top and bottom have no
  // aria-label, so their accessible name includes it; for the other three the aria-label takes
  // precedence. The icon reaches Button with the remaining props.
  return (
    <Button variant="ghost" size="xs" {...button}>
      <span className="visually-hidden">{mark} </span>
      <span className="chat-navigation__label">{children}</span>
    </Button>
  );
}
