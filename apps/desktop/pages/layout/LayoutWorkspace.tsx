/*
 * Draws the workspace of a window and ties a `Workspace` object to the life of the component. The
 * object is made once, attached to the root element after mounting and detached on unmounting,
 * while the measured size of the canvas flows into the layout store. The panels appear once the
 * store has started, and the whole area is inert before that or while it is covered. The two close
 * questions are drawn from lists that the workspace's actions hold, and their buttons call back
 * into those actions.
 */
import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { observer } from 'mobx-react-lite';
import { useLayoutEffect, useRef, useState } from 'react';
import { Contained } from '../shell/Contained.tsx';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import { settleKeys } from '../shell/kit/settleKeys.ts';
import { holdUncoveredQuestions } from '../shell/kit/useQuestion.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { PanelLeaves } from './canvas/PanelLeaves.tsx';
import { SplitDividers } from './canvas/SplitDividers.tsx';
import { DragOverlay } from './dragAndDrop/DragOverlay.tsx';
import { LayoutMenu } from './LayoutMenu.tsx';
import { PanelTypeRail } from './rail/PanelTypeRail.tsx';
import { Workspace } from './Workspace.ts';
import './LayoutWorkspace.css';

const log = logger('Workspace');

/** Everything below the top bar: the rail and the panels. `isCovered` while an overlay lies on it. */
export const LayoutWorkspace = observer(function LayoutWorkspace(props: {
  store: AppStore;
  isCovered: boolean;
}) {
  const { store, isCovered } = props;
  // The initializer runs once per mount, so the workspace keeps the first `store` even if the prop
  // were to change.
  const [workspace] = useState(() => new Workspace(store));
  const root = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLDivElement>(null);

  // `attach` returns its own cleanup, which React calls on unmounting. The root is there by then,
  // because its element is drawn even before the start.
  useLayoutEffect(() => workspace.attach(root.current!), [workspace]);
  // Measures the canvas and not the root, since the rail takes part of the width. The observer
  // also reports once when it begins, which gives the layout its first size.
  useLayoutEffect(() => {
    const sizes = new ResizeObserver(([{ contentRect }]) =>
      store.layout.setViewport(contentRect.width, contentRect.height),
    );
    sizes.observe(canvas.current!);
    return () => sizes.disconnect();
  }, [store]);

  // Until all is read nothing is drawn that would then jump, and no panel says that there are no tabs. A failed start gets
  // the default layout.
  const isStarted = store.isBootstrapped;
  // Runs after the commit that lifts `inert` from the root, because nothing inside an inert
  // element can take the focus. It runs again each time an overlay goes away.
  useLayoutEffect(() => {
    if (!isStarted || isCovered) return;
    settleKeys();
    holdUncoveredQuestions();
  }, [isStarted, isCovered]);

  return (
    <div ref={root} role="none" className="workspace" inert={isCovered || !isStarted}>
      {!store.isDetachedWindow && (
        <div className="workspace__rail">
          <Contained store={store}>{isStarted && <PanelTypeRail workspace={workspace} />}</Contained>
        </div>
      )}
      <div ref={canvas} className="workspace__canvas">
        {isStarted && (
          <>
            <PanelLeaves workspace={workspace} />
            <SplitDividers store={store} />
            <DragOverlay workspace={workspace} />
          </>
        )}
      </div>
      <LayoutMenu workspace={workspace} />
      <TerminalCloseQuestion workspace={workspace} />
      <ChatCloseQuestion workspace={workspace} />
    </div>
  );
});

/**
 * Open as long as ids are waiting. Confirming and cancelling both empty the list, which closes the
 * dialog, and the closing itself goes on in the background. More tabs may join the list while the
 * question stands, so title and message follow the present count.
 */
const TerminalCloseQuestion = observer(function TerminalCloseQuestion({
  workspace,
}: {
  workspace: Workspace;
}) {
  const { actions, store } = workspace;
  const { common, terminal } = store.i18n.t;
  const ids = actions.pendingTerminalCloseIds;
  const count = ids.length;
  return (
    <ConfirmDialog
      open={count > 0}
      danger
      title={terminal.confirmCloseTitle}
      subject={ids.map((id) => store.getTerminalTab(id)?.title).join(', ')}
      message={count > 1 ? terminal.confirmCloseManyMessage(count) : terminal.confirmCloseMessage}
      confirmText={common.close}
      cancelText={common.cancel}
      onConfirm={() => log.inBackground('Closing terminal tabs', actions.confirmTerminalClose())}
      onCancel={actions.cancelTerminalClose}
    />
  );
});

/**
 * With an agent at work there are two ways to go on: confirming stops the work and closes the
 * chats, the second button closes them and lets the work continue. With only unsent text there is
 * a single button, which merely closes.
 */
const ChatCloseQuestion = observer(function ChatCloseQuestion({ workspace }: { workspace: Workspace }) {
  const { actions, store } = workspace;
  const { common, chat } = store.i18n.t;
  const closing = actions.pendingChatClose;
  if (!closing) return null;
  const { ids, areAtWork, haveText } = closing;
  // The choice holds for all listed chats: `close(true)` asks to stop the work of each one, even
  // of a chat that is listed only for its unsent text.
  const close = (stopsWork: boolean) => () => actions.confirmChatClose({ stopsWork });
  const titles = ids.map((id) => normalizeSessionTitleText(store.chat.getSessionById(id)?.title ?? ''));
  return (
    <ConfirmDialog
      open
      danger
      title={chat.confirmCloseTitle}
      subject={titles.join(', ')}
      message={[areAtWork && chat.closeAtWorkMessage, haveText && chat.confirmCloseMessage]
        .filter(Boolean)
        .join('\n\n')}
      confirmText={areAtWork ? chat.stopWork : common.close}
      secondaryText={areAtWork ? chat.letWorkGoOn : undefined}
      cancelText={common.cancel}
      onConfirm={close(areAtWork)}
      onSecondary={close(false)}
      onCancel={actions.cancelChatClose}
    />
  );
});
