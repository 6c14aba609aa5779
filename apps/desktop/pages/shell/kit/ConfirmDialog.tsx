import { type ReactNode, useId } from 'react';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';

interface ConfirmDialogProps {
  open: boolean;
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

/** A question above everything else. Escape cancels it, and Enter confirms what destroys nothing. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { loading, leaveText, secondaryText, onSecondary } = props;
  const messageId = useId();
  if (!props.open) return null;
  const confirmsWithEnter = !props.danger && !loading;
  const isHeld = loading && !leaveText;
  return (
    <Dialog
      role="alertdialog"
      aria-describedby={messageId}
      title={props.title}
      onClose={props.onCancel}
      closeLabel={props.cancelText}
      closeDisabled={isHeld}
      onEscape={isHeld ? undefined : props.onCancel}
      onEnter={confirmsWithEnter ? props.onConfirm : undefined}
      footer={
        <>
          <Button disabled={isHeld} onClick={() => props.onCancel()}>
            {(loading && leaveText) || props.cancelText}
          </Button>
          {secondaryText && onSecondary && (
            <Button
              variant={props.secondaryDanger ? 'danger' : 'secondary'}
              disabled={loading}
              onClick={() => onSecondary()}
            >
              {secondaryText}
            </Button>
          )}
          <Button
            variant={props.danger ? 'danger' : 'primary'}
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
