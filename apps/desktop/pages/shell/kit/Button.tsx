import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { Spinner } from './Spinner.tsx';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'primary' | 'secondary' | 'outline' | 'ghost' | 'danger' | 'link';
  size?: 'xs' | 'sm' | 'md' | 'lg' | 'icon-xs' | 'icon' | 'icon-lg';
  icon?: LucideIcon;
  /** Makes the button deaf and puts a spinner in the icon's place. */
  loading?: boolean;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon: Icon,
  loading,
  disabled,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classNames(
        'kit-button',
        `kit-button--${variant}`,
        `kit-button--${size}`,
        loading && !Icon && 'kit-button--spinner-added',
        className,
      )}
      disabled={disabled}
      // A disabled button would lose the focus, and who works by keyboard their place.
      aria-disabled={loading || undefined}
      aria-busy={loading || undefined}
      onClick={loading ? undefined : onClick}
      {...rest}
    >
      {loading ? <Spinner /> : Icon && <Icon />}
      {children}
    </button>
  );
}
