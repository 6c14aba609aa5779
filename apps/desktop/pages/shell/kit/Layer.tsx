import type { ReactNode, SyntheticEvent } from 'react';
import { createPortal } from 'react-dom';

/** Unlike `stopPropagation`, this lets the browser's own event go on to the listeners of the whole window. */
function hideFromParents(event: SyntheticEvent): void {
  event.isPropagationStopped = () => true;
}

/**
 * Draws its children in the page's body, where no panel clips them. React would still hand their events to the row
 * or panel that opened them, where Delete in a dialog would delete the selected file: so they end here.
 */
export function Layer({ children }: { children: ReactNode }) {
  return createPortal(
    <div
      role="none"
      onClick={hideFromParents}
      onDoubleClick={hideFromParents}
      onMouseDown={hideFromParents}
      onPointerDown={hideFromParents}
      onContextMenu={hideFromParents}
      onKeyDown={hideFromParents}
      onPaste={hideFromParents}
    >
      {children}
    </div>,
    document.body,
  );
}
