import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';

/** A well for output, commands and tokens. It wraps, so nothing is ever cut. */
export function CodeBlock({ className, ...rest }: ComponentProps<'pre'>) {
  return <pre className={classNames('kit-code-block', className)} {...rest} />;
}
