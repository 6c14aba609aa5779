/*
 * Holds the small visual pieces of the monitor: a history of bars, a line with two ends, and three
 * ways to draw a Metric. The pieces keep no state and draw what they are given. Percentages are
 * clamped here, at the point of drawing, so the figures passed in may be missing or exceed 100.
 */
import { Meter } from '../shell/kit/Meter.tsx';
import type { Metric } from './compactFigures.ts';
import { clampPercent } from './format.ts';
import { HISTORY_BAR_COUNT } from './presentation.ts';
import { KIT_TONES } from './tones.ts';

/** Even an idle machine shows that it was sampled. */
const LOWEST_BAR_PERCENT = 12;

interface MiniHistoryProps {
  values: readonly number[];
  /**
   * The value that fills the full height.
   */
  maxValue?: number;
  tone?: 'cpu' | 'memory' | 'network-rx' | 'network-tx';
  /**
   * Sets both the number of columns and how many of the latest values are kept; it must be at
   * least 1, as slice(-0) would return all of them.
   */
  limit?: number;
}

/** The latest values as bars, the oldest at the left. */
export function MiniHistory({
  values,
  maxValue = 100,
  tone = 'cpu',
  limit = HISTORY_BAR_COUNT,
}: MiniHistoryProps) {
  // 30 of a maximum of 60 gives 50%, while 5 of 100 is raised to the lowest bar of 12%. The inner
  // floor of 1 avoids dividing by zero when the maximum is 0.
  const heightOf = (value: number) =>
    Math.max(LOWEST_BAR_PERCENT, clampPercent((value / Math.max(maxValue, 1)) * 100));
  return (
    <div
      className="monitor-history"
      data-history={tone}
      style={{ gridTemplateColumns: `repeat(${limit}, 1fr)` }}
    >
      {values.slice(-limit).map((value, place) => (
        <i key={place} style={{ height: `${heightOf(value)}%` }} />
      ))}
    </div>
  );
}

/** Two texts at the two ends of a line. */
export function Pair({ left, right, className = '' }: { left: string; right: string; className?: string }) {
  // The left text may be cut off, so its title holds the whole of it.
  return (
    <div className={`monitor-pair ${className}`}>
      <span className="truncate" title={left}>
        {left}
      </span>
      <span>{right}</span>
    </div>
  );
}

/** A figure over its bar, with a line of detail where there is one. */
export function InlineMeter({ label, value, detail, percent, tone = 'default' }: Metric) {
  // Only the bar is clamped: a figure of 150% fills it, while the text still tells the true value.
  return (
    <div className="monitor-meter">
      <Pair left={label} right={value} />
      <Meter label={label} percent={clampPercent(percent)} tone={KIT_TONES[tone]} />
      {detail && <p className="monitor-hint">{detail}</p>}
    </div>
  );
}

export function CompactColumnMetric({ label, value, detail, percent, tone = 'default' }: Metric) {
  // A missing percentage and 0 both give no bar at all; the value beside the track tells them
  // apart.
  const height = clampPercent(percent);
  return (
    <div className="monitor-column" data-tone={KIT_TONES[tone]}>
      <div className="monitor-column__track">{height > 0 && <b style={{ height: `${height}%` }} />}</div>
      <div>
        <Pair left={label} right={value} />
        {detail && (
          <p className="monitor-hint truncate" title={detail}>
            {detail}
          </p>
        )}
      </div>
    </div>
  );
}

export function CompactInfoPill({ label, value, tone = 'default' }: Metric) {
  // Detail and percent of the metric are not shown. The tone goes to data-ink as it is, not
  // through KIT_TONES as for the bars.
  return (
    <span className="monitor-pill">
      <span className="monitor-hint">{label}</span>
      <span className="truncate" title={value} data-ink={tone}>
        {value}
      </span>
    </span>
  );
}
