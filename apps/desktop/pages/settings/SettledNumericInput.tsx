import { type ComponentProps, useCallback, useEffect, useRef } from 'react';
import { NumericInput } from '../shell/kit/NumericInput.tsx';

/**
 * Reports its number when the field is left or Enter is pressed; Escape takes it back. The numbers on the way must not
 * take effect, however long somebody thinks: the "1" of "10000" would throw away what every terminal has kept, and that
 * of "17990" move the gateway to port 1.
 */
export function SettledNumericInput({ onChange, ...rest }: ComponentProps<typeof NumericInput>) {
  const report = useRef<() => void>(undefined);
  const forget = () => {
    report.current = undefined;
  };
  const settle = useCallback(() => {
    report.current?.();
    report.current = undefined;
  }, []);
  useEffect(() => settle, [settle]);

  return (
    <NumericInput
      {...rest}
      onChange={(value) => {
        report.current = () => onChange(value);
      }}
      // The last digit of a field that is being emptied was never meant as a value.
      onInput={(event) => {
        if (event.currentTarget.value === '') forget();
      }}
      onEnter={settle}
      onEscape={forget}
      onBlur={settle}
    />
  );
}
