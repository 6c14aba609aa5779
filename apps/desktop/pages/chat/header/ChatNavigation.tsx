import { ArrowDown, ArrowDownToLine, ArrowLeftToLine, ArrowRightToLine, ArrowUp } from 'lucide-react';
import type { RefObject } from 'react';
import { Button, type ButtonProps } from '../../shell/kit/Button.tsx';
import { ToolbarSeparator } from '../../shell/kit/Toolbar.tsx';
import type { ChatMessageListHandle } from '../transcript/TranscriptViewport.ts';
import type { UserNavigation } from './useUserNavigation.ts';
import './ChatNavigation.css';

interface ChatNavigationProps {
  navigation: UserNavigation;
  list: RefObject<ChatMessageListHandle | null>;
}

/** The strip above the transcript that leads to the user's own messages and to both ends. */
export function ChatNavigation({ navigation: { position, handleUserNav }, list }: ChatNavigationProps) {
  return (
    <div role="toolbar" aria-label="Chat navigation" className="chat-navigation">
      <Step
        icon={ArrowUp}
        mark="↑"
        title="Previous user query (wraps to latest)"
        aria-label="Prev user: Previous user query"
        onClick={() => handleUserNav('previous')}
      >
        Prev user
      </Step>
      <output className="truncate tabular">{position}</output>
      <Step
        icon={ArrowDown}
        mark="↓"
        title="Next user query (wraps to first)"
        aria-label="Next user query"
        onClick={() => handleUserNav('next')}
      >
        Next user
      </Step>
      <Step
        icon={ArrowDownToLine}
        mark="⇣"
        title="Jump to latest user query"
        aria-label="Latest user query"
        onClick={() => handleUserNav('latest')}
      >
        Latest
      </Step>
      <ToolbarSeparator />
      <Step icon={ArrowLeftToLine} mark="⇤" title="Scroll to top" onClick={() => list.current?.scrollToTop()}>
        Top
      </Step>
      <Step
        icon={ArrowRightToLine}
        mark="⇥"
        title="Scroll to bottom"
        onClick={() => list.current?.scrollToBottom()}
      >
        Bottom
      </Step>
    </div>
  );
}

/** The fonts lack most of the marks, so the icon stands in its place. */
function Step({ mark, children, ...button }: ButtonProps & { mark: string }) {
  return (
    <Button variant="ghost" size="xs" {...button}>
      <span className="visually-hidden">{mark} </span>
      <span className="chat-navigation__label">{children}</span>
    </Button>
  );
}
