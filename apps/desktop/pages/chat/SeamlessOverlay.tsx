import { observer } from 'mobx-react-lite';
import { MessageBanner } from './banners/MessageBanner.tsx';
import { useBannerUiState } from './banners/useBannerUiState.ts';
import type { SessionViewProps } from './ChatViewProps.ts';
import { resolveSeamlessOverlayMessages } from './transcript/chatRenderItems.ts';

/** The approvals, alerts and errors at the end of the session, which the seamless mode shows above the composer. */
export const SeamlessOverlay = observer(function SeamlessOverlay(view: SessionViewProps) {
  const banners = useBannerUiState(view.session);
  return (
    <div className="chat-overlay">
      {resolveSeamlessOverlayMessages(view.session).map((msg) => (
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
