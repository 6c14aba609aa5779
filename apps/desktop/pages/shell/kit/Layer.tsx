import type { KeyboardEvent, ReactNode, SyntheticEvent } from 'react';
import { createPortal } from 'react-dom';

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** Shortcuts with Control or Command belong to the whole window and go on. */
function stopPlainKey(event: KeyboardEvent): void {
  if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
}

/**
 * Draws its children in the page's body, where no panel clips them. React would still hand their events to the row
 * or panel that opened them, where Delete in a dialog would delete the selected file: so they end here.
 */
export function Layer({ children }: { children: ReactNode }) {
  return createPortal(
    <div
      role="none"
      onClick={stop}
      onDoubleClick={stop}
      onMouseDown={stop}
      onPointerDown={stop}
      onContextMenu={stop}
      onKeyDown={stopPlainKey}
    >
      {children}
    </div>,
    document.body,
  );
}
