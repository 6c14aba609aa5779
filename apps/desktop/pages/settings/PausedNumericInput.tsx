import { type ComponentProps, useCallback, useEffect, useRef } from 'react';
import { NumericInput } from '../shell/kit/NumericInput.tsx';

const TYPING_PAUSE_MS = 500;

/**
 * Reports its number when typing has paused or the field is left. The numbers on the way must not take effect:
 * the "1" of "16" would resize every terminal, and that of "17990" would move the gateway to port 1.
 */
export function PausedNumericInput({ onChange, ...rest }: ComponentProps<typeof NumericInput>) {
  const pending = useRef<{ report(): void; timer: ReturnType<typeof setTimeout> }>(undefined);

  const takePending = useCallback(() => {
    const taken = pending.current;
    clearTimeout(taken?.timer);
    pending.current = undefined;
    return taken;
  }, []);
  const flush = useCallback(() => takePending()?.report(), [takePending]);
  useEffect(() => flush, [flush]);

  return (
    <NumericInput
      {...rest}
      onChange={(value) => {
        takePending();
        pending.current = { report: () => onChange(value), timer: setTimeout(flush, TYPING_PAUSE_MS) };
      }}
      // The last digit of a field that is being emptied was never meant as a value.
      onInput={(event) => event.currentTarget.value === '' && takePending()}
      onBlur={flush}
    />
  );
}
