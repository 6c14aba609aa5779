/*
 * Draws the feedback of a running drag from two sources: the store's drag supplies target and
 * preview, the drag controller the hot zone and the mark between tabs. Control also flows back,
 * since the controller finds the zones by their data-drop-zone attribute and measures them on
 * screen. A zone that is not rendered can therefore not become hot, which is how a detached window
 * goes without the detach zone.
 */
import { ExternalLink, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Layer } from '../../shell/kit/Layer.tsx';
import { snapToPixels } from '../tree/geometry.ts';
import type { Workspace } from '../Workspace.ts';
import './DragOverlay.css';

/** What shows during a drag: the target, the landing place, the mark between tabs, and the two zones. */
export const DragOverlay = observer(function DragOverlay({ workspace }: { workspace: Workspace }) {
  const { layout, isDetachedWindow, i18n } = workspace.store;
  const { isDragging, dropTarget, dropPreviewRect } = layout.drag;
  // The zones leave the document with the rest, so they can be hit only during a drag.
  if (!isDragging) return null;
  const { hotZone, insertIndicator } = workspace.dragController;
  const targetRect = dropTarget && layout.getPanelRect(dropTarget.panelId);
  return (
    <div className="drag-overlay">
      {targetRect && <div className="drag-overlay__target" style={snapToPixels(targetRect)} />}
      {dropPreviewRect && <div className="drag-overlay__preview" style={snapToPixels(dropPreviewRect)} />}
      {insertIndicator && (
        <Layer>
          <div className="tab-insert-indicator" style={{ ...insertIndicator }} />
        </Layer>
      )}
      <div className="drop-zones">
        <div data-drop-zone="trash" data-tone={hotZone === 'trash' ? 'danger' : undefined}>
          <Trash2 />
        </div>
        {!isDetachedWindow && (
          <div
            data-drop-zone="detach"
            data-tone={hotZone === 'detach' ? 'accent' : undefined}
            title={i18n.t.layout.detachToWindow}
          >
            <ExternalLink />
          </div>
        )}
      </div>
    </div>
  );
});
