/*
 * Shows an error, a retry notice or a warning as a banner, with the full details of an error in a
 * dialog on request. The message determines one of three kinds, and that kind selects tone, icon
 * and label together. Whether the dialog is open may be held by the owner through the optional
 * flag props.
 */
import { isRetryHint, type UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { CircleX, TriangleAlert, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { CodeBlock } from '../../shell/kit/CodeBlock.tsx';
import { Dialog } from '../../shell/kit/Dialog.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Spinner } from '../../shell/kit/Spinner.tsx';
import { useControllableBoolean } from './useControllableBoolean.ts';

/**
 * The keys are also looked up in the banner texts, so a new kind needs a label there too.
 */
const LOOKS = {
  error: { tone: 'danger', icon: <CircleX /> },
  retry: { tone: 'accent', icon: <Spinner /> },
  alert: { tone: 'warning', icon: <TriangleAlert /> },
};

interface AlertBannerProps {
  msg: UiMessage;
  /**
   * Called by the dismiss button, which is left out for a message whose `subToolLevel` is 'info'.
   */
  onRemove(): void;
  showDetails?: boolean;
  onShowDetailsChange?(showDetails: boolean): void;
}

export const AlertBanner = observer(function AlertBanner({ msg, onRemove, ...flag }: AlertBannerProps) {
  // False is the fallback: without a value from the owner the dialog starts closed.
  const [showDetails, setShowDetails] = useControllableBoolean(
    flag.showDetails,
    false,
    flag.onShowDetailsChange,
  );
  const isError = msg.type === 'error';
  // The error type is tested first, so a message of that type never appears as a retry, whatever
  // `isRetryHint` would say of it.
  const kind = isError ? 'error' : isRetryHint(msg) ? 'retry' : 'alert';
  const { tone, icon } = LOOKS[kind];
  const { common, chat } = useTexts();
  const texts = chat.banners;
  // Falsy for anything but an error, and for an error with missing or empty details. Both the
  // button and the dialog depend on it, so a `showDetails` of true opens nothing by itself.
  const details = isError && msg.metadata?.details;
  const hide = () => setShowDetails(false);
  return (
    <div className="chat-banner" data-banner="alert" data-tone={tone}>
      <div className="chat-banner__header">
        <span className="chat-banner__toggle">
          {icon}
          <span className="chat-banner__label caps-label">{texts[kind]}</span>
        </span>
        {msg.metadata?.subToolLevel !== 'info' && (
          <IconButton icon={X} size="xs" label={common.dismiss} onClick={onRemove} />
        )}
      </div>
      <div className="chat-banner__text selectable">
        {msg.content}
        {details && (
          <button type="button" onClick={() => setShowDetails(true)}>
            {texts.showDetails}
          </button>
        )}
      </div>
      {details && showDetails && (
        <Dialog
          wide
          title={texts.errorDetails}
          closeLabel={common.close}
          onClose={hide}
          onEscape={hide}
          onBackdropClick={hide}
        >
          <CodeBlock>{details}</CodeBlock>
        </Dialog>
      )}
    </div>
  );
});
