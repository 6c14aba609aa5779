/*
 * Chooses the banner for a message by its type and connects it to state kept further up. Flags
 * such as `expanded` come down through `bannerUiState`, and a change goes back up as a patch under
 * the message's id. Decisions on a question and removals of an alert go to `actions` instead,
 * together with the session's id.
 */
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { observer } from 'mobx-react-lite';
import type { SessionViewProps } from '../ChatViewProps.ts';
import { AlertBanner } from './AlertBanner.tsx';
import { AskBanner } from './AskBanner.tsx';
import { CommandBanner } from './CommandBanner.tsx';
import type { BannerFlags } from './chatBannerUiState.ts';
import { FileEditBanner } from './FileEditBanner.tsx';
import { CompactionBanner, ReasoningBanner, SubToolBanner } from './SubToolBanner.tsx';
import { ToolCallBanner } from './ToolCallBanner.tsx';
import type { BannerUiStateBinding } from './useBannerUiState.ts';

/** The banner of a message's type, bound to the flags that its owner keeps: in a row, or as a card of the overlay. */
export const MessageBanner = observer(function MessageBanner(
  props: SessionViewProps & BannerUiStateBinding & { msg: UiMessage },
) {
  const { store, session, actions, msg, bannerUiState: flags = {} } = props;
  // Each setter patches one flag, so opening a command's banner leaves its `isSkipping` as it was.
  const setter = (flag: keyof BannerFlags) => (value: boolean) =>
    props.onBannerUiStateChange(msg.id, { [flag]: value });
  const bound = { msg, expanded: flags.expanded, onExpandedChange: setter('expanded') };
  switch (msg.type) {
    case 'command':
      return (
        <CommandBanner {...bound} isSkipping={flags.isSkipping} onSkippingChange={setter('isSkipping')} />
      );
    case 'tool_call':
      return <ToolCallBanner {...bound} />;
    case 'file_edit':
      return <FileEditBanner {...bound} />;
    case 'sub_tool':
      return <SubToolBanner {...bound} />;
    case 'reasoning':
      return <ReasoningBanner {...bound} />;
    case 'compaction':
      // It gets no flags, since a compaction cannot be opened and so has nothing to keep.
      return <CompactionBanner msg={msg} />;
    case 'ask':
      return (
        <AskBanner
          {...bound}
          labels={store.i18n.t.common}
          isAnswering={actions.answering.has(msg.id)}
          onDecision={(messageId, decision) => actions.handleAskDecision(session.id, messageId, decision)}
        />
      );
    // Both types share a banner whose flag is `showDetails` instead of `expanded`, so `bound` does
    // not fit here.
    case 'alert':
    case 'error':
      return (
        <AlertBanner
          msg={msg}
          showDetails={flags.showDetails}
          onShowDetailsChange={setter('showDetails')}
          onRemove={() => actions.dismissMessage(session.id, msg.id)}
        />
      );
    // A type without a banner of its own draws nothing.
    default:
      return null;
  }
});
