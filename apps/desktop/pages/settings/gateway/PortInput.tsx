import { isPort } from '@tovrel/shared/util/isPort.ts';
import type { ComponentProps } from 'react';
import { SettledNumericInput } from '../SettledNumericInput.tsx';

/** A number that is no port is refused: the nearest one would open a door that nobody has asked for. */
export function PortInput({ onChange, ...rest }: ComponentProps<typeof SettledNumericInput>) {
  return (
    <SettledNumericInput
      min={0}
      accepts={isPort}
      onChange={(port) => {
        if (isPort(port)) onChange(port);
      }}
      {...rest}
    />
  );
}
