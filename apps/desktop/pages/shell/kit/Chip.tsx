/*
 * Renders a small label with a tone and, if `remove` is given, a button at its end that takes the
 * value away. The chip keeps no state: the button only calls back, and the owner of the set has to
 * drop the value.
 */
import { type LucideIcon, X } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { IconButton } from './IconButton.tsx';
import type { Tone } from './Tone.ts';

/**
 * The other span props, such as `title`, are passed on to the outer element.
 */
interface ChipProps extends ComponentProps<'span'> {
  /**
   * Reaches the stylesheet as `data-tone`; "neutral" when left out.
   */
  tone?: Tone;
  mono?: boolean;
  /**
   * Spread over the button's defaults, so an `icon` here replaces the cross. `label` is required
   * because the button shows nothing but an icon.
   */
  remove?: { label: string; icon?: LucideIcon; onClick(): void };
}

/** One value of a set: a rule, a tag, an attachment. */
export function Chip({ tone = 'neutral', mono, remove, className, children, ...rest }: ChipProps) {
  // The children have a span of their own for the `truncate` class, which keeps the remove button
  // out of the shortened text.
  return (
    <span className={classNames('kit-chip', mono && 'kit-chip--mono', className)} data-tone={tone} {...rest}>
      <span className="truncate">{children}</span>
      {remove && <IconButton icon={X} size="xs" {...remove} />}
    </span>
  );
}
