import type { ComponentProps } from 'react';
import { SettledNumericInput } from '../SettledNumericInput.tsx';

export function PortInput(props: ComponentProps<typeof SettledNumericInput>) {
  return <SettledNumericInput min={1} max={65535} {...props} />;
}
