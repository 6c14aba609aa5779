import { classNames } from './classNames.ts';
import type { Tone } from './Tone.ts';

interface StatusDotProps {
  tone?: Tone;
  /** Exited or inactive. */
  hollow?: boolean;
  /** The state in words, unless a text beside the dot says it. */
  label?: string;
  className?: string;
}

export function StatusDot({ tone = 'neutral', hollow, label, className }: StatusDotProps) {
  return (
    <span
      className={classNames('kit-dot', hollow && 'kit-dot--hollow', className)}
      data-tone={tone}
      {...(label && { role: 'img', 'aria-label': label, title: label })}
    />
  );
}
