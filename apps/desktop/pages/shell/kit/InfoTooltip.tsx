/*
 * Shows help beside a trigger while a visibility flag is set. The handlers on the outer span turn
 * that flag on and off, and TooltipBox is mounted only while it is on. TooltipBox draws through
 * Layer, outside the trigger's own element, so it measures both boxes and positions itself from
 * what `resolveTooltipPlacement` answers.
 */
import { Info } from 'lucide-react';
import { type ReactNode, type RefObject, useId, useRef, useState } from 'react';
import { useTexts } from '../i18n/useTexts.ts';
import { Layer } from './Layer.tsx';
import { resolveTooltipPlacement, type TooltipPosition } from './resolveTooltipPlacement.ts';
import { usePlacement } from './usePlacement.ts';

interface InfoTooltipProps {
  content: ReactNode;
  /** The trigger; an info icon when there is none. */
  children?: ReactNode;
  position?: TooltipPosition;
}

/** Help that shows while the pointer or the keyboard's focus is on its trigger. */
export function InfoTooltip({ content, children, position = 'top' }: InfoTooltipProps) {
  const { help } = useTexts().common;
  const trigger = useRef<HTMLSpanElement>(null);
  // Links the built-in button to its help. The button refers to the id only while the box is
  // mounted, as it would otherwise point at nothing.
  const id = useId();
  const [isVisible, setVisible] = useState(false);
  return (
    <span
      ref={trigger}
      role="none"
      className="kit-tooltip-trigger"
      onPointerEnter={() => setVisible(true)}
      onPointerLeave={() => setVisible(false)}
      onFocus={(event) => event.target.matches(':focus-visible') && setVisible(true)}
      onBlur={() => setVisible(false)}
      onKeyDown={(event) => event.key === 'Escape' && setVisible(false)}
    >
      {children ?? (
        <button
          type="button"
          className="kit-info"
          aria-label={help}
          aria-describedby={isVisible ? id : undefined}
        >
          <Info />
        </button>
      )}
      {isVisible && <TooltipBox id={id} trigger={trigger} position={position} content={content} />}
    </span>
  );
}

function TooltipBox({
  id,
  trigger,
  position,
  content,
}: {
  id: string;
  trigger: RefObject<HTMLElement | null>;
  position: TooltipPosition;
  content: ReactNode;
}) {
  const box = useRef<HTMLDivElement>(null);
  usePlacement(() => {
    // The box can be measured only once it is in the page, so there is nothing to place before
    // both elements exist.
    if (!box.current || !trigger.current) return;
    const { top, left } = resolveTooltipPlacement(
      position,
      trigger.current.getBoundingClientRect(),
      box.current.getBoundingClientRect(),
      { width: window.innerWidth, height: window.innerHeight },
    );
    // Written straight to the element instead of into state, so placing the box causes no further
    // render.
    Object.assign(box.current.style, { top: `${top}px`, left: `${left}px` });
  });
  return (
    <Layer>
      <div ref={box} id={id} role="tooltip" className="kit-tooltip">
        {content}
      </div>
    </Layer>
  );
}
