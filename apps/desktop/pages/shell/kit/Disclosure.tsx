/*
 * Wraps the native details element, so the browser handles opening, closing and the keyboard, and
 * no React state is needed.
 */
import { ChevronRight } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classNames.ts';

/** A line that opens to show more. */
export function Disclosure({
  summary,
  className,
  children,
  ...rest
}: ComponentProps<'details'> & { summary: ReactNode }) {
  // `open` and `onToggle` can be passed through `rest`. The children are rendered even while it is
  // closed, so their effects run before anyone opens it.
  return (
    <details className={classNames('kit-disclosure', className)} {...rest}>
      <summary>
        <ChevronRight />
        {summary}
      </summary>
      {children}
    </details>
  );
}
