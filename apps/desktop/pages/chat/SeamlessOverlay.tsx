import { observer } from 'mobx-react-lite';
import { useLayoutEffect, useRef } from 'react';
import { MessageBanner } from './banners/MessageBanner.tsx';
import { useBannerUiState } from './banners/useBannerUiState.ts';
import type { SessionViewProps } from './ChatViewProps.ts';
import { resolveSeamlessOverlayMessages } from './transcript/chatRenderItems.ts';

/** The approvals, alerts and errors at the end of the session, which the seamless mode shows above the composer. */
export const SeamlessOverlay = observer(function SeamlessOverlay(view: SessionViewProps) {
  const banners = useBannerUiState(view.session);
  const messages = resolveSeamlessOverlayMessages(view.session);
  const cards = useRef<HTMLDivElement>(null);
  const newestId = messages.at(-1)?.id;
  // A question must not wait out of sight under older errors.
  useLayoutEffect(() => {
    if (newestId) cards.current?.lastElementChild?.scrollIntoView({ block: 'nearest' });
  }, [newestId]);
  return (
    <div ref={cards} className="chat-overlay">
      {messages.map((msg) => (
        <MessageBanner
          key={msg.id}
          {...view}
          msg={msg}
          bannerUiState={banners.entryOf(msg.id)}
          onBannerUiStateChange={banners.change}
        />
      ))}
    </div>
  );
});
