import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';

interface SwitchProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type'> {
  checked: boolean;
  onChange(checked: boolean): void;
  /** For a panel's header or a divider. */
  compact?: boolean;
}

export function Switch({ checked, onChange, compact, className, ...rest }: SwitchProps) {
  return (
    <input
      type="checkbox"
      role="switch"
      className={classNames('kit-switch', compact && 'kit-switch--compact', className)}
      checked={checked}
      aria-checked={checked}
      onChange={(event) => onChange(event.target.checked)}
      {...rest}
      {...useFieldLabel(rest)}
    />
  );
}
