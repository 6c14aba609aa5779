/*
 * Draws a controlled range input that reports a number instead of an event and passes its filled
 * share to the styles as a custom property.
 */
import { clamp } from '@tovrel/shared/util/clamp.ts';
import type { ComponentProps, CSSProperties } from 'react';
import { classNames } from './classNames.ts';
import { useFieldLabel } from './useFieldLabel.ts';

interface SliderProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type' | 'style'> {
  value: number;
  min: number;
  max: number;
  onChange(value: number): void;
}

export function Slider({ onChange, className, ...rest }: SliderProps) {
  // A value of 30 between 20 and 60 gives 0.25, so the property reads 25%.
  const share = clamp((rest.value - rest.min) / (rest.max - rest.min), 0, 1);
  return (
    <input
      type="range"
      className={classNames('kit-slider', className)}
      style={{ '--slider-filled': `${share * 100}%` } as CSSProperties}
      onChange={(event) => onChange(event.target.valueAsNumber)}
      {...rest}
      {...useFieldLabel(rest)}
    />
  );
}
