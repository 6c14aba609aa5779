/*
 * Renders the lower part of a chat and derives from the session, its draft and its queue which
 * controls show and which are enabled. The draft and queue live in `store.chat.belongings`, so the
 * views here hold no copy of them. Sending and stopping go through `actions`, while queue moves,
 * the mode switch and the link that starts the queue call `belongings` directly. The main button
 * has three roles, chosen again on each render. Controls that start the queue ignore presses until
 * `useQuestion` reports them ready.
 */
import { CornerDownLeft, Play, Plus, Square, Terminal } from 'lucide-react';
import { computed } from 'mobx';
import { observer } from 'mobx-react-lite';
import type { ComponentProps } from 'react';
import { Button } from '../shell/kit/Button.tsx';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Select } from '../shell/kit/Select.tsx';
import { useQuestion } from '../shell/kit/useQuestion.ts';
import { hasContent } from '../stores/chat/ChatBelongings.ts';
import type { ChatViewProps } from './ChatViewProps.ts';
import { RichInput } from './composer/RichInput.tsx';
import { ModelWait } from './ModelWait.tsx';
import { QueueManager } from './queue/QueueManager.tsx';
import { QueueModeSwitch } from './queue/QueueModeSwitch.tsx';
import { TokenMeter } from './TokenMeter.tsx';

/**
 * The keys serve twice, for the icon here and for the button's accessible name in `t.chat`, so a
 * new action needs an entry in both places.
 */
const PRIMARY_ICONS = { send: CornerDownLeft, addToQueue: Plus, runQueue: Play };

/** The queue, the composer, and the controls that start and stop the agent. */
export const ChatInputArea = observer(function ChatInputArea({ store, session, actions }: ChatViewProps) {
  const { belongings } = store.chat;
  const { t } = store.i18n;
  // This is also the `key` of the composer: switching to another session mounts a fresh
  // `RichInput` instead of carrying the local state of the old one over.
  const sessionId = session?.id ?? '';
  const isThinking = session?.isThinking ?? false;
  // Wrapped in `computed` so that this component depends on the yes or no and not on the draft
  // itself. Typing a tenth letter leaves the answer at false and causes no render here; only the
  // change between empty and filled does.
  const isEmpty = computed(() => !hasContent(belongings.draftOf(sessionId))).get();
  const isRefused = computed(() => actions.isRefused(sessionId)).get();
  const { isOn: isQueueMode, isRunning: isQueueRunning, prompts } = belongings.queueOf(sessionId);
  /** Also of a queue that was switched off: nobody would look for a message there. */
  const isQueueWaiting = !isQueueRunning && !isThinking && prompts.length > 0;
  // Narrower than the waiting notice: with two prompts left, nothing running and queue mode off,
  // the notice and its link show, but the main button does not start the queue.
  const canRunQueue = isQueueMode && isQueueWaiting;
  // In queue mode the draft decides. With text in it the button adds to the queue; with an empty
  // draft it runs the queue, and is disabled unless prompts wait and neither queue nor agent is
  // running. Outside queue mode it is a plain send, disabled on an empty draft.
  const primaryAction = !isQueueMode ? 'send' : isEmpty ? 'runQueue' : 'addToQueue';
  // A different component type makes React mount a new button instead of updating the old one. So
  // the readiness in `LateButton` starts anew each time the role turns into `runQueue`, for
  // example right after the draft was added to the queue and became empty.
  const PrimaryButton = primaryAction === 'runQueue' ? LateButton : IconButton;

  return (
    <div className="chat-input-area">
      {prompts.length > 0 && (
        <QueueManager
          items={prompts}
          isRunning={isQueueRunning}
          editLabel={t.common.edit}
          onMove={(prompt, to) => belongings.movePrompt(sessionId, prompt.id, to)}
          onEdit={(item) => actions.handleQueueEditRequest(sessionId, item)}
        />
      )}
      {isRefused && !isQueueMode && (
        <p role="alert" className="chat-not-sent">
          {t.chat.notSentWhileBusy}
        </p>
      )}
      {isQueueWaiting && (
        <p role="status" className="chat-not-sent">
          {t.chat.queue.waits(prompts.length)}
          <RunQueueLink label={t.chat.queue.sendNow} onClick={() => belongings.startQueue(sessionId)} />
        </p>
      )}
      <div className="chat-input-box">
        <RichInput
          key={sessionId}
          ref={actions.composer}
          store={store}
          sessionId={sessionId}
          placeholder={t.chat.placeholder}
          disabled={!session}
          onSend={() => actions.submitDraft(sessionId)}
        />
        <div className="chat-input-box__footer">
          <ProfileSelector store={store} session={session} />
          {session && <ModelWait session={session} />}
          <QueueModeSwitch
            enabled={isQueueMode}
            disabled={!session}
            labelOn={t.chat.queue.modeQueue}
            labelOff={t.chat.queue.modeNormal}
            onToggle={() => belongings.setQueueMode(sessionId, !isQueueMode)}
          />
          <PrimaryButton
            icon={PRIMARY_ICONS[primaryAction]}
            label=""
            aria-label={t.chat[primaryAction]}
            variant={isThinking ? 'secondary' : 'primary'}
            disabled={!session || (isEmpty && !canRunQueue)}
            onClick={() => actions.handlePrimaryAction(sessionId)}
          />
          {/* It keeps its place and the focus when nothing runs: what starts work must not come under a second press. */}
          <IconButton
            icon={Square}
            label=""
            aria-label={t.chat.stop}
            variant="secondary"
            tone={isThinking ? 'danger' : undefined}
            deaf={!isThinking}
            className="chat-input-box__stop"
            onClick={() => actions.stopCurrentRun(sessionId)}
          />
        </div>
        <TokenMeter store={store} sessionId={sessionId} />
      </div>
    </div>
  );
});

/** For what starts work in the place of another button, on which a second press may be under way. */
function LateButton(props: ComponentProps<typeof IconButton>) {
  const { isReady, place, refuseEarlyClick } = useQuestion('unasked', '');
  // The spread comes first so that a caller's `deaf` or `onClickCapture` cannot replace the guard.
  // The capture handler runs before the `onClick` from the props.
  return <IconButton {...props} ref={place} deaf={!isReady} onClickCapture={refuseEarlyClick} />;
}

/** Also while the field holds text, for which the button beside it stands then. */
function RunQueueLink({ label, onClick }: { label: string; onClick(): void }) {
  // The link is mounted only while prompts wait, so each new appearance begins with a fresh hook
  // state.
  const { isReady, place, refuseEarlyClick } = useQuestion('unasked', '');
  return (
    <Button
      ref={place}
      variant="link"
      size="sm"
      deaf={!isReady}
      onClickCapture={refuseEarlyClick}
      onClick={onClick}
    >
      {label}
    </Button>
  );
}

const ProfileSelector = observer(function ProfileSelector({
  store,
  session,
}: Omit<ChatViewProps, 'actions'>) {
  const models = store.settings?.models;
  const profiles = models?.profiles.map(({ id, name }) => ({ value: id, label: name })) ?? [];
  // The button to add a model needs settings that are present and list no profile. While the
  // settings are absent the selector below shows with no options, so the button does not flash up
  // before it is known whether profiles exist.
  if (models && profiles.length === 0) {
    const openModels = () => {
      store.setSettingsSection('models');
      store.openSettings();
    };
    return (
      <div className="chat-profile">
        <Button size="sm" icon={Plus} onClick={openModels}>
          {store.i18n.t.chat.addModel}
        </Button>
      </div>
    );
  }
  // A profile locked to the session is shown in preference to the active one from the settings.
  // Choosing is blocked only when both hold, a busy session and a lock; a busy session without a
  // lock leaves the selector enabled. A choice goes to the store as the active profile, not to the
  // session.
  return (
    <div className="chat-profile">
      <Terminal />
      <Select
        variant="bare"
        hideArrow
        aria-label={store.i18n.t.chat.modelProfile}
        value={session?.lockedProfileId ?? models?.activeProfileId}
        options={profiles}
        disabled={Boolean(session?.isSessionBusy && session.lockedProfileId)}
        onChange={store.setActiveProfile}
      />
    </div>
  );
});
