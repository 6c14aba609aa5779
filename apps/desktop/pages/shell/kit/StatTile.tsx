import type { ReactNode } from 'react';
import type { Tone } from './Tone.ts';

/** A flush grid of `StatTile`s, as many to a line as fit. */
export function StatGrid({ children }: { children: ReactNode }) {
  return <dl className="kit-card kit-stat-grid">{children}</dl>;
}

/** One large figure with its name. */
export function StatTile({
  label,
  value,
  hint,
  tone,
}: {
  label: string;
  value: ReactNode;
  hint?: ReactNode;
  tone?: Tone;
}) {
  return (
    <div className="kit-stat">
      <dt className="caps-label truncate" title={label}>
        {label}
      </dt>
      <dd className="kit-stat__value selectable" data-tone={tone}>
        {value}
      </dd>
      {hint && <dd className="kit-stat__hint">{hint}</dd>}
    </div>
  );
}
