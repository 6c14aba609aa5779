import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import { Spinner } from './Spinner.tsx';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'primary' | 'secondary' | 'outline' | 'ghost' | 'danger' | 'link';
  size?: 'xs' | 'sm' | 'md' | 'lg' | 'icon-xs' | 'icon' | 'icon-lg';
  icon?: LucideIcon;
  /** Takes no press for now. Unlike a disabled button it keeps the focus, and who works by keyboard their place. */
  deaf?: boolean;
  /** Makes the button deaf and puts a spinner in the icon's place. */
  loading?: boolean;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon: Icon,
  loading,
  deaf,
  disabled,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  const isDeaf = deaf || loading;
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
      aria-disabled={isDeaf || undefined}
      aria-busy={loading || undefined}
      onClick={isDeaf ? undefined : onClick}
      {...rest}
    >
      {loading ? <Spinner /> : Icon && <Icon />}
      {children}
    </button>
  );
}
