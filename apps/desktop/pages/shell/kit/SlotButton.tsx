import { Button, type ButtonProps } from './Button.tsx';

/** The number of a saved layout or agent setting, which is its child; `label` is its whole name. */
export function SlotButton({ label, active, ...rest }: ButtonProps & { label: string; active?: boolean }) {
  return (
    <Button
      variant="ghost"
      size="icon"
      title={label}
      aria-label={label}
      aria-pressed={active}
      data-tone={active ? 'accent' : undefined}
      {...rest}
    />
  );
}
