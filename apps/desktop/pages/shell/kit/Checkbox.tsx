/*
 * Draws a checkbox with its own icons over a native input, which keeps the keyboard handling and
 * the state a screen reader reads. The caller owns the value: `checked` comes in, a click reports
 * the wanted value through `onChange`, and the display changes once the caller passes it back.
 */
import { Check, Minus } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';

/**
 * The omitted props are those the component sets itself: `type` is fixed, `checked` gains a third
 * value, `onChange` gets a boolean instead of an event, and `ref` is needed for the mixed state.
 */
interface CheckboxProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type' | 'checked' | 'ref'> {
  /** "mixed" stands for a group of which only some are checked. */
  checked: boolean | 'mixed';
  /**
   * Never reports "mixed". A mixed box counts as unchecked for the input, so a click on it reports
   * true.
   */
  onChange(checked: boolean): void;
}

/** Its children are its label. */
export function Checkbox({ checked, onChange, children, className, ...rest }: CheckboxProps) {
  // Used only when there are no children; with children, the surrounding label element already
  // names the input. It is spread last, so it wins over the same props in `rest`.
  const label = useFieldLabel(rest);
  // `className` goes to the outer label, while the remaining props, such as `disabled`, reach the
  // input.
  return (
    <label className={classNames('kit-choice', className)}>
      <span className="kit-checkbox">
        <input
          type="checkbox"
          ref={(input) => {
            // HTML has no attribute for the mixed state; it can only be set on the element. This
            // function is new on each render, so React calls it again each time and the state
            // follows `checked`. React may also call it with null when it detaches the ref, hence
            // the test.
            if (input) input.indeterminate = checked === 'mixed';
          }}
          checked={checked === true}
          onChange={(event) => onChange(event.target.checked)}
          {...rest}
          {...(!children && label)}
        />
        {checked === 'mixed' ? <Minus /> : checked && <Check />}
      </span>
      {children}
    </label>
  );
}
