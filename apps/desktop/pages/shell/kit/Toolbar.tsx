import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';

/** A panel's line of controls. */
export function Toolbar({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classNames('kit-toolbar', className)} {...rest} />;
}

export function ToolbarSeparator() {
  return <span className="kit-toolbar-separator" />;
}

/** Buttons at the right end of their line, the confirming one last. */
export function Actions({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classNames('kit-actions', className)} {...rest} />;
}
