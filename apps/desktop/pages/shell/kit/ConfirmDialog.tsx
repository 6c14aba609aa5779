import { type ReactNode, useId } from 'react';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';
import { useQuestion } from './useQuestion.ts';

interface QuestionProps {
  /** It comes up by itself, or so late that the user may have gone on with something else. */
  unasked?: boolean;
  title: string;
  /** The names of what the question is about: behind it nothing can be read. */
  subject?: string;
  message: ReactNode;
  confirmText: string;
  cancelText: string;
  onConfirm(): void;
  onCancel(): void;
  /** Confirming destroys something or cannot be undone. */
  danger?: boolean;
  loading?: boolean;
  /** Lets the user turn away while it is loading; the work goes on. */
  leaveText?: string;
  /** With `onSecondary`, a third button between the two. */
  secondaryText?: string;
  onSecondary?(): void;
  secondaryDanger?: boolean;
}

/** A question above everything else. Escape cancels it. */
export function ConfirmDialog({ open, ...question }: QuestionProps & { open: boolean }) {
  return open && <Question {...question} />;
}

function Question(props: QuestionProps) {
  const { loading, leaveText, secondaryText, onSecondary } = props;
  const messageId = useId();
  const { isReady, place, refuseEarlyClick, refuseEarlyKey } = useQuestion(
    props.unasked ? 'unasked' : 'asked',
    [props.title, props.subject, typeof props.message === 'string' && props.message].join('\n'),
  );
  const isHeld = loading && !leaveText;
  return (
    <Dialog
      role="alertdialog"
      aria-describedby={messageId}
      title={props.title}
      onClose={props.onCancel}
      closeLabel={props.cancelText}
      closeDisabled={isHeld}
      closeDeaf={!isReady}
      onClickCapture={refuseEarlyClick}
      onKeyDownCapture={refuseEarlyKey}
      onEscape={isHeld ? undefined : props.onCancel}
      footer={
        <>
          <Button deaf={!isReady} disabled={isHeld} onClick={() => props.onCancel()}>
            {(loading && leaveText) || props.cancelText}
          </Button>
          {secondaryText && onSecondary && (
            <Button
              variant={props.secondaryDanger ? 'danger' : 'secondary'}
              deaf={!isReady}
              disabled={loading}
              onClick={() => onSecondary()}
            >
              {secondaryText}
            </Button>
          )}
          <Button
            variant={props.danger ? 'danger' : 'primary'}
            ref={place}
            deaf={!isReady}
            loading={loading}
            onClick={() => props.onConfirm()}
          >
            {props.confirmText}
          </Button>
        </>
      }
    >
      <div id={messageId} className="kit-dialog__message selectable">
        {props.subject && <strong>{props.subject}</strong>}
        {props.message}
      </div>
    </Dialog>
  );
}
