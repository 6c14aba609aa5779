import type { LucideIcon } from 'lucide-react';
import { Button, type ButtonProps } from './Button.tsx';
import type { Tone } from './Tone.ts';

const SIZES = { xs: 'icon-xs', sm: 'icon', lg: 'icon-lg' } as const;

interface IconButtonProps extends Omit<ButtonProps, 'size' | 'children'> {
  icon: LucideIcon;
  /** The tooltip, and the name for a screen reader. */
  label: string;
  size?: keyof typeof SIZES;
  /** Makes it a toggle, and says whether it is on. */
  pressed?: boolean;
  tone?: Tone;
}

export function IconButton({
  label,
  size = 'sm',
  variant = 'ghost',
  pressed,
  tone,
  ...rest
}: IconButtonProps) {
  return (
    <Button
      variant={variant}
      size={SIZES[size]}
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      data-tone={tone}
      {...rest}
    />
  );
}
