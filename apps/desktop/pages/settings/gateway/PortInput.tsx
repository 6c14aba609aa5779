import type { ComponentProps } from 'react';
import { PausedNumericInput } from '../PausedNumericInput.tsx';

export function PortInput(props: ComponentProps<typeof PausedNumericInput>) {
  return <PausedNumericInput min={1} max={65535} {...props} />;
}
