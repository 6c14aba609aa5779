/*
 * Renders one row of the transcript by the kind of its item: a boundary, a user's message or some
 * form of answer. The item holds just ids and layout flags; the message is looked up in the
 * session. The components are observers, so a change to a message can redraw its row without the
 * list rebuilding. The state of banners comes in through props and changes go back out by
 * callback.
 */
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { ChevronRight, GitBranch, Undo2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useLayoutEffect, useRef } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { showLife } from '../../shell/kit/showLife.ts';
import { MessageBanner } from '../banners/MessageBanner.tsx';
import { SeamlessToolGroupBanner } from '../banners/SeamlessToolGroupBanner.tsx';
import type { BannerUiStateBinding } from '../banners/useBannerUiState.ts';
import type { SessionViewProps } from '../ChatViewProps.ts';
import { CopyButton } from '../CopyButton.tsx';
import { AnswerPart, AssistantText } from '../markdown/AssistantText.tsx';
import { MentionContent } from '../mentions/MentionContent.tsx';
import { Thumbnail } from '../Thumbnail.tsx';
import type { ChatRenderItem } from './chatRenderItems.ts';
import { markInRow } from './findInRow.ts';

interface RowProps extends SessionViewProps, BannerUiStateBinding {
  item: ChatRenderItem;
}

interface MessageRowProps extends RowProps {
  /** What the find looks for, when the message holds it. */
  foundText: string | undefined;
  isActiveSearchMatch: boolean;
  isUserNavTarget: boolean;
}

export const MessageRow = observer(function MessageRow(props: MessageRowProps) {
  // The highlighting stops here; the remaining props go on to the component for the kind.
  const { foundText, isActiveSearchMatch, isUserNavTarget, ...row } = props;
  const { item } = row;
  const msg = row.session.messagesById.get(item.messageId);
  const root = useRef<HTMLDivElement>(null);
  // The value from markInRow becomes the effect's cleanup, which runs before the text is marked
  // again and when the row goes away. Content counts as a dependency only while there is text to
  // find, so streaming does not run this effect otherwise.
  useLayoutEffect(
    () => (foundText && root.current ? markInRow(root.current, foundText) : undefined),
    [foundText, foundText && msg?.content],
  );
  // Comes after the hooks, since React needs the same hooks in each render, even when the message
  // is gone.
  if (!msg) return null;
  // data-match is "active" for the current hit, true for other rows of messages that hold the
  // text, and absent elsewhere. The "|| undefined" drops an attribute, where false would be
  // written out as a value.
  return (
    <div
      ref={root}
      className="chat-row"
      data-kind={item.kind}
      data-continues={item.mergeWithPreviousAssistant || undefined}
      data-match={isActiveSearchMatch ? 'active' : foundText !== undefined || undefined}
      data-nav-target={isUserNavTarget || undefined}
    >
      {item.kind === 'boundary' && <Boundary />}
      {item.kind === 'user' && <UserMessage {...row} msg={msg} />}
      {item.kind === 'assistant' && <AssistantMessage {...row} msg={msg} />}
    </div>
  );
});

/**
 * Marks where the chat was compacted. The first line speaks for the whole mark to a screen reader,
 * so the second is hidden from it.
 */
function Boundary() {
  const texts = useTexts().chat;
  return (
    <div className="chat-boundary caps-label" title={texts.compactedAbove}>
      <hr aria-label={texts.compacted} />
      {texts.compactedMark}
      <hr aria-hidden />
    </div>
  );
}

/**
 * Rolling back needs the message's backend id, and it is disabled while the message streams or the
 * session is thinking.
 */
const UserMessage = observer(function UserMessage({ session, actions, msg }: RowProps & { msg: UiMessage }) {
  const texts = useTexts().chat;
  const images = msg.metadata?.inputImages ?? [];
  return (
    <>
      <div className="chat-row__role caps-label">{texts.user}</div>
      <div className="chat-user">
        <ChevronRight />
        <div className="chat-user__content">
          <p
            className="selectable"
            data-streaming={msg.streaming || undefined}
            ref={msg.streaming ? showLife : undefined}
          >
            <MentionContent text={msg.content} />
          </p>
          {images.length > 0 && (
            <div className="chat-thumbnails">
              {images.map((image, index) => (
                <Thumbnail key={index} image={image} />
              ))}
            </div>
          )}
        </div>
        <IconButton
          icon={Undo2}
          size="xs"
          label={texts.rollbackAndEdit}
          disabled={!msg.backendMessageId || msg.streaming || session.isThinking}
          onClick={() => actions.requestRollback(session.id, msg)}
        />
      </div>
    </>
  );
});

const AssistantMessage = observer(function AssistantMessage({ item, ...row }: RowProps & { msg: UiMessage }) {
  const { session, msg } = row;
  const texts = useTexts().chat;
  // Undefined unless the item is a group of tool steps. Ids without a message are dropped, so a
  // group of three with one missing shows two steps.
  const steps = item.seamlessGroupMessageIds?.flatMap((id) => session.messagesById.get(id) ?? []);
  // The order of the cases matters: a group comes first, then one part of a split answer, and then
  // the message by its type. A part has to be caught before the text case, which would draw the
  // entire answer in its row. The expanded state is kept under the item's id by the list, because
  // rows are unmounted away from the view.
  return (
    <>
      {item.showAssistantRoleLabel && <div className="chat-row__role caps-label">{texts.assistant}</div>}
      {steps ? (
        <SeamlessToolGroupBanner
          messages={steps}
          expanded={row.bannerUiState?.expanded}
          onExpandedChange={(expanded) => row.onBannerUiStateChange(item.id, { expanded })}
        />
      ) : item.answerPart ? (
        <AnswerPart blocks={item.answerPart} />
      ) : msg.type === 'text' ? (
        <AssistantText msg={msg} />
      ) : (
        <MessageBanner {...row} />
      )}
      {item.showAssistantGroupCopy && <RunActions {...row} item={item} />}
    </>
  );
});

/**
 * Copies or branches from a run of answer messages, not just the one in this row.
 */
const RunActions = observer(function RunActions({ session, actions, item }: RowProps) {
  const texts = useTexts().chat;
  const target = session.messagesById.get(item.assistantGroupBranchMessageId ?? '');
  // Branching needs a target that has a backend id, is not a system message and is not streaming,
  // in a session that is not thinking. Otherwise the button is left out, while copying stays
  // available.
  const canBranch =
    target?.backendMessageId && target.role !== 'system' && !target.streaming && !session.isThinking;
  // Passed to the copy button as a function, so the Markdown is not formatted during rendering.
  // The ids are spread into a plain array for the call.
  const readRun = async () =>
    (await korvash.agent.formatMessagesMarkdown(session.id, [...item.assistantGroupMessageIds])).trim();
  return (
    <div className="chat-row__actions">
      <CopyButton label={texts.copyAnswer} read={readRun} />
      {canBranch && (
        <IconButton
          icon={GitBranch}
          size="xs"
          label={texts.branch}
          onClick={() => actions.handleBranchFromMessage(session.id, target)}
        />
      )}
    </div>
  );
});
