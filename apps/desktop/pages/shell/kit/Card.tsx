import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';

/** Rows parted by hairlines, or with `padded` free content. Never inside another card. */
export function Card({ padded, className, ...rest }: ComponentProps<'div'> & { padded?: boolean }) {
  return (
    <div
      className={classNames('kit-card', padded ? 'kit-card--padded' : 'kit-card--rows', className)}
      {...rest}
    />
  );
}
