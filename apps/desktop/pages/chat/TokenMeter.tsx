/*
 * Draws a bar from two token counts of the session and explains it in a tooltip that follows the
 * pointer. The pointer position is kept in `Usage`; each mouse move renders the tooltip again,
 * which then measures and places itself.
 */
import { observer } from 'mobx-react-lite';
import { useLayoutEffect, useRef, useState } from 'react';
import { Layer } from '../shell/kit/Layer.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import { describeTokenUsage, type Point, placeTokenTooltip, usedPercent } from './tokenUsage.ts';

/** How full the model's context is, along the composer's bottom edge. */
export const TokenMeter = observer(function TokenMeter({
  store,
  sessionId,
}: {
  store: AppStore;
  sessionId: string;
}) {
  const used = store.chat.getLatestTokens(sessionId);
  const maximum = store.chat.getLatestMaxTokens(sessionId);
  // Nothing is shown until both counts are above zero, so the share is never taken of a zero
  // maximum. Comparing also yields false, where a bare 0 would be printed by React.
  return used > 0 && maximum > 0 && <Usage used={used} maximum={maximum} explains={store.view === 'main'} />;
});

function Usage({ used, maximum, explains }: { used: number; maximum: number; explains: boolean }) {
  const [pointer, setPointer] = useState<Point | null>(null);
  // The text gets the counts as they are, while the bar's width stops at 100% even if more is used
  // than the maximum.
  const text = describeTokenUsage(used, maximum);
  return (
    <div
      role="img"
      aria-label={text}
      className="chat-token-meter"
      onMouseMove={({ clientX, clientY }) => setPointer({ x: clientX, y: clientY })}
      onMouseLeave={() => setPointer(null)}
    >
      <div style={{ width: `${Math.min(100, usedPercent(used, maximum))}%` }} />
      {pointer && explains && <TokenTooltip pointer={pointer} content={text} />}
    </div>
  );
}

function TokenTooltip({ pointer, content }: { pointer: Point; content: string }) {
  const ref = useRef<HTMLDivElement>(null);
  // Without a dependency list this runs after each render, as both the pointer and the tooltip's
  // size may have changed. A layout effect moves it before the browser paints, so it is not seen
  // in the wrong place first.
  useLayoutEffect(() => {
    const tooltip = ref.current!;
    const viewport = { width: innerWidth, height: innerHeight };
    const { x, y } = placeTokenTooltip(pointer, tooltip.getBoundingClientRect(), viewport);
    tooltip.style.translate = `${Math.round(x)}px ${Math.round(y)}px`;
  });
  return (
    <Layer>
      <div ref={ref} role="tooltip" className="kit-tooltip tabular">
        {content}
      </div>
    </Layer>
  );
}
