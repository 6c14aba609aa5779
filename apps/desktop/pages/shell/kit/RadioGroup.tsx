/*
 * Renders options as native radio inputs and keeps no selection of its own. The checked one
 * follows from `value`, so a pick goes out through `onChange` and shows once the owner passes the
 * new value back.
 */
import { useId } from 'react';
import { classNames } from './classNames.ts';
import type { Option } from './Option.ts';
import { type Labelled, useFieldLabel } from './useFieldLabel.ts';

export interface RadioGroupProps<Value extends string> extends Labelled {
  /** A value that no option has selects none. */
  value: string | undefined;
  /**
   * Values serve as React keys, so no two options may share one.
   */
  options: readonly Option<Value>[];
  onChange(value: Value): void;
  disabled?: boolean;
  className?: string;
}

export function RadioGroup<Value extends string>({
  value,
  options,
  onChange,
  disabled,
  className,
  ...label
}: RadioGroupProps<Value>) {
  // Browsers group radios by name; a name unique to this instance keeps two groups on one page
  // from clearing each other's choice.
  const name = useId();
  return (
    <div role="radiogroup" className={classNames('kit-radio-group', className)} {...useFieldLabel(label)}>
      {options.map((option) => (
        <label key={option.value} className="kit-choice">
          <input
            type="radio"
            className="kit-radio"
            name={name}
            checked={option.value === value}
            disabled={disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
