import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';
import { useImeGuard } from './useImeGuard.ts';

interface TextAreaProps extends ComponentProps<'textarea'> {
  invalid?: boolean;
  mono?: boolean;
  /** Hides the text as a password field does, but keeps its line breaks. */
  masked?: boolean;
}

export function TextArea({ invalid, mono, masked, className, ...rest }: TextAreaProps) {
  return (
    <textarea
      className={classNames(
        'kit-input',
        'kit-textarea',
        invalid && 'kit-input--invalid',
        mono && 'kit-input--mono',
        masked && 'kit-textarea--masked',
        className,
      )}
      aria-invalid={invalid || undefined}
      rows={4}
      // Else the browser writes the text, which may be a private key, into its profile on disk.
      autoComplete="off"
      spellCheck={false}
      {...rest}
      {...useFieldLabel(rest)}
      {...useImeGuard(rest)}
    />
  );
}
