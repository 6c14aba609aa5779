import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';
import { useImeGuard } from './useImeGuard.ts';

interface TextAreaProps extends ComponentProps<'textarea'> {
  invalid?: boolean;
  mono?: boolean;
}

export function TextArea({ invalid, mono, className, ...rest }: TextAreaProps) {
  return (
    <textarea
      className={classNames(
        'kit-input',
        'kit-textarea',
        invalid && 'kit-input--invalid',
        mono && 'kit-input--mono',
        className,
      )}
      aria-invalid={invalid || undefined}
      rows={4}
      spellCheck={false}
      {...rest}
      {...useFieldLabel(rest)}
      {...useImeGuard(rest)}
    />
  );
}
