import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';

interface SwitchProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type' | 'checked'> {
  /** "mixed" stands for a group of which only some are on. */
  checked: boolean | 'mixed';
  onChange(checked: boolean): void;
  /** For a panel's header or a divider. */
  compact?: boolean;
}

export function Switch({ checked, onChange, compact, className, ...rest }: SwitchProps) {
  return (
    <input
      type="checkbox"
      // To a screen reader a switch has two states only.
      role={checked === 'mixed' ? undefined : 'switch'}
      ref={(input) => {
        if (input) input.indeterminate = checked === 'mixed';
      }}
      className={classNames('kit-switch', compact && 'kit-switch--compact', className)}
      checked={checked === true}
      onChange={(event) => onChange(event.target.checked)}
      {...rest}
      {...useFieldLabel(rest)}
    />
  );
}
