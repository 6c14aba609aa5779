import { CornerDownLeft, Play, Plus, Square, Terminal } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Select } from '../shell/kit/Select.tsx';
import type { ChatViewProps } from './ChatViewProps.ts';
import { hasContent } from './composer/ChatComposerDraft.ts';
import { RichInput } from './composer/RichInput.tsx';
import { QueueManager } from './queue/QueueManager.tsx';
import { QueueModeSwitch } from './queue/QueueModeSwitch.tsx';
import { TokenMeter } from './TokenMeter.tsx';

const PRIMARY_ACTIONS = {
  send: { icon: CornerDownLeft, 'aria-label': 'Send' },
  add: { icon: Plus, 'aria-label': 'Add to queue' },
  run: { icon: Play, 'aria-label': 'Run queue' },
};

/** The queue, the composer, and the controls that start and stop the agent. */
export const ChatInputArea = observer(function ChatInputArea({ store, session, actions }: ChatViewProps) {
  const { chat } = store;
  const { t } = store.i18n;
  const [isEmpty, setEmpty] = useState(true);
  const sessionId = session?.id ?? '';
  const isThinking = session?.isThinking ?? false;
  const isQueueMode = chat.queue.isQueueMode(sessionId);
  const items = chat.queue.getQueue(sessionId);
  const isQueueRunning = chat.queue.isRunning(sessionId);
  const canRunQueue = isQueueMode && !isQueueRunning && items.length > 0;
  const queueAction = isEmpty ? 'run' : 'add';

  return (
    <div className="chat-input-area">
      {isQueueMode && items.length > 0 && (
        <QueueManager
          items={items}
          isRunning={isQueueRunning}
          editLabel={t.common.edit}
          onReorder={(from, to) => chat.moveQueueItem(sessionId, from, to)}
          onEdit={(item) => actions.handleQueueEditRequest(sessionId, item)}
        />
      )}
      <div className="chat-input-box">
        <RichInput
          ref={actions.composer}
          store={store}
          panelId={actions.panelId}
          placeholder={t.chat.placeholder}
          disabled={!session}
          onSend={() => actions.submitDraft(sessionId)}
          onInput={(draft) => setEmpty(!hasContent(draft))}
        />
        <div className="chat-input-box__footer">
          <ProfileSelector store={store} session={session} />
          <QueueModeSwitch
            enabled={isQueueMode}
            disabled={!session}
            labelOn={t.chat.queue.modeQueue}
            labelOff={t.chat.queue.modeNormal}
            onToggle={() => chat.setQueueMode(sessionId, !isQueueMode)}
          />
          {!(isThinking && isEmpty) && (
            <IconButton
              {...PRIMARY_ACTIONS[isQueueMode ? queueAction : 'send']}
              label=""
              variant={isThinking ? 'secondary' : 'primary'}
              disabled={!session || (isEmpty && !canRunQueue)}
              onClick={() => actions.handlePrimaryAction(sessionId)}
            />
          )}
          {isThinking && (
            <IconButton
              icon={Square}
              label=""
              aria-label="Stop"
              variant="secondary"
              tone="danger"
              className="chat-input-box__stop"
              onClick={() => actions.stopCurrentRun(sessionId)}
            />
          )}
        </div>
        <TokenMeter store={store} sessionId={sessionId} />
      </div>
    </div>
  );
});

const ProfileSelector = observer(function ProfileSelector({
  store,
  session,
}: Omit<ChatViewProps, 'actions'>) {
  const models = store.settings?.models;
  const profiles = models?.profiles.map(({ id, name }) => ({ value: id, label: name })) ?? [];
  const hasProfile = profiles.length > 0;
  return (
    <div className="chat-profile">
      <Terminal />
      <Select
        variant="bare"
        hideArrow
        aria-label="Model profile"
        value={hasProfile ? (session?.lockedProfileId ?? models?.activeProfileId) : ''}
        options={hasProfile ? profiles : [{ value: '', label: store.i18n.t.terminal.commandDraftNoProfile }]}
        disabled={!hasProfile || Boolean(session?.isSessionBusy && session.lockedProfileId)}
        onChange={store.setActiveProfile}
      />
    </div>
  );
});
