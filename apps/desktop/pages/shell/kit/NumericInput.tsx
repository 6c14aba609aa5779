import { clamp } from '@tovrel/shared/util/clamp.ts';
import { type KeyboardEvent, useState } from 'react';
import { classNames } from './classNames.ts';
import { Input, type InputProps } from './Input.tsx';
import { plainNumber } from './plainNumber.ts';

interface NumericInputProps extends Omit<InputProps, 'value' | 'onChange' | 'min' | 'max' | 'onKeyDown'> {
  value: number;
  /** Called at every keystroke that makes a number, and never with one outside the bounds. */
  onChange(value: number): void;
  onEnter?(): void;
  /** The text is back at `value`. */
  onEscape?(): void;
  min?: number;
  max?: number;
  /** Marks a number that the owner will refuse, where the nearest within bounds would be another thing. */
  accepts?(value: number): boolean;
  allowFloat?: boolean;
}

export function NumericInput({
  value,
  onChange,
  min = Number.NEGATIVE_INFINITY,
  max = Number.POSITIVE_INFINITY,
  accepts = () => true,
  allowFloat = false,
  className,
  onEnter,
  onEscape,
  onFocus,
  onBlur,
  ...rest
}: NumericInputProps) {
  // While the field has the focus the text is the user's: the "5" on the way to "50" must not become the minimum.
  const [draft, setDraft] = useState<string | null>(null);
  const text = draft ?? String(value);
  const typed = Number.parseFloat(text);

  const edit = (entered: string) => {
    const next = plainNumber(entered);
    if (!(allowFloat ? /^\d*\.?\d*$/ : /^\d*$/).test(next)) return;
    setDraft(next);
    const number = clamp(Number.parseFloat(next), min, max);
    if (Number.isFinite(number)) onChange(number);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') onEnter?.();
    if (event.key === 'Escape') {
      setDraft(String(value));
      onEscape?.();
    }
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return;
    event.preventDefault();
    const scale = allowFloat ? 10 : 1;
    const next = clamp(
      Math.round((typed || 0) * scale + (event.key === 'ArrowUp' ? 1 : -1)) / scale,
      min,
      max,
    );
    setDraft(String(next));
    onChange(next);
  };

  return (
    <Input
      {...rest}
      className={classNames('kit-input--numeric', className)}
      inputMode={allowFloat ? 'decimal' : 'numeric'}
      value={text}
      invalid={typed < min || typed > max || (text !== '' && !accepts(typed))}
      onChange={(event) => edit(event.target.value)}
      onKeyDown={onKeyDown}
      onFocus={(event) => {
        setDraft(text);
        onFocus?.(event);
      }}
      onBlur={(event) => {
        setDraft(null);
        onBlur?.(event);
      }}
    />
  );
}
