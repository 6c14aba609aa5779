import { classNames } from './classNames.ts';
import { RadioGroup, type RadioGroupProps } from './RadioGroup.tsx';

interface SegmentedControlProps<Value extends string> extends RadioGroupProps<Value> {
  /** "xs" is for the head of a monitor cell, "sm" for panels, "md" for forms. */
  size?: 'xs' | 'sm' | 'md';
}

/** A few short choices side by side; to the keyboard and a screen reader it is a radio group. */
export function SegmentedControl<Value extends string>({
  size = 'sm',
  className,
  ...rest
}: SegmentedControlProps<Value>) {
  return (
    <RadioGroup className={classNames('kit-segmented', `kit-segmented--${size}`, className)} {...rest} />
  );
}
