import { clamp } from '@tovrel/shared/util/clamp.ts';
import { classNames } from './classNames.ts';
import type { Tone } from './Tone.ts';

interface MeterProps {
  percent: number;
  /** What is measured, for a screen reader. */
  label: string;
  tone?: Tone;
  className?: string;
}

/** A thin bar for progress and for usage. */
export function Meter({ percent, label, tone = 'accent', className }: MeterProps) {
  const shown = clamp(percent || 0, 0, 100);
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(shown)}
      className={classNames('kit-meter', className)}
      data-tone={tone}
    >
      <div style={{ translate: `${shown - 100}%` }} />
    </div>
  );
}
