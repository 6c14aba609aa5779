import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import type { Tone } from './Tone.ts';

/** One word of state or kind, in capitals. */
export function Badge({ tone = 'neutral', className, ...rest }: ComponentProps<'span'> & { tone?: Tone }) {
  return <span className={classNames('kit-badge', className)} data-tone={tone} {...rest} />;
}
