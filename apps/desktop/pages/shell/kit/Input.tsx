import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';
import { useImeGuard } from './useImeGuard.ts';

export interface InputProps extends ComponentProps<'input'> {
  invalid?: boolean;
  /** For commands, paths and ids. */
  mono?: boolean;
  /** The height of a panel's controls instead of a form's. */
  compact?: boolean;
}

/** One line of text. Its `onKeyDown` never sees the Enter that confirms an input method's candidate. */
export function Input({ invalid = false, mono, compact, className, ...rest }: InputProps) {
  return (
    <input
      className={classNames(
        'kit-input',
        invalid && 'kit-input--invalid',
        mono && 'kit-input--mono',
        compact && 'kit-input--compact',
        className,
      )}
      aria-invalid={invalid || undefined}
      autoComplete="off"
      spellCheck={false}
      {...rest}
      {...useFieldLabel(rest)}
      {...useImeGuard(rest)}
    />
  );
}
