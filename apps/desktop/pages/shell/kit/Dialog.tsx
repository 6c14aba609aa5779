import { X } from 'lucide-react';
import { type ReactNode, useId, useRef } from 'react';
import { classNames } from './classNames.ts';
import { IconButton } from './IconButton.tsx';
import { Modal, type ModalProps } from './Modal.tsx';
import { FieldLabelContext } from './useFieldLabel.ts';

interface DialogProps extends Omit<ModalProps, 'title' | 'onEnter'> {
  title: ReactNode;
  /** Called by the cross in the header; without it there is none. */
  onClose?(): void;
  closeLabel?: string;
  closeDisabled?: boolean;
  closeDeaf?: boolean;
  /** The buttons, the confirming one last. */
  footer?: ReactNode;
  wide?: boolean;
}

/** A modal with a title, a body that scrolls, and buttons. A first Enter shows which of them a second one presses. */
export function Dialog({
  title,
  onClose,
  closeLabel = 'Close',
  closeDisabled,
  closeDeaf,
  footer,
  wide,
  className,
  children,
  ...rest
}: DialogProps) {
  const titleId = useId();
  const buttons = useRef<HTMLDivElement>(null);
  return (
    <Modal
      aria-labelledby={titleId}
      className={classNames('kit-dialog', wide && 'kit-dialog--wide', className)}
      onEnter={() => (buttons.current?.lastElementChild as HTMLElement | null)?.focus()}
      {...rest}
    >
      <div className="kit-dialog__header">
        <h2 id={titleId}>{title}</h2>
        {onClose && (
          <IconButton
            icon={X}
            label={closeLabel}
            deaf={closeDeaf}
            disabled={closeDisabled}
            onClick={() => onClose()}
          />
        )}
      </div>
      <FieldLabelContext value={undefined}>
        <div className="kit-dialog__body">{children}</div>
        {footer && (
          <div ref={buttons} className="kit-dialog__footer">
            {footer}
          </div>
        )}
      </FieldLabelContext>
    </Modal>
  );
}
