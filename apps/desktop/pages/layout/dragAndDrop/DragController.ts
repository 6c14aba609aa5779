import { clamp } from '@tovrel/shared/util/clamp.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { action, makeAutoObservable, observableStruct } from 'mobx';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import { clearAllDragStates } from '../../stores/windows/dragState.ts';
import { COMPACT_TAB_MENU_CLASS } from '../frame/dragAttributes.ts';
import type { Dragged } from '../store/LayoutDrag.ts';
import { determineDropDirection } from '../tree/dropDirection.ts';
import type { LayoutRect } from '../tree/geometry.ts';
import {
  type CarriedDrag,
  clearStash,
  completeDrag,
  listsDragType,
  payloadOf,
  readDragData,
  stashDrag,
  writeDragData,
} from './dragPayloads.ts';
import {
  type DropCollaborators,
  type DropZone,
  dropForeignPanel,
  dropForeignTab,
  dropForeignTabOnZone,
  dropOnZone,
} from './drops.ts';
import { type DragSource, readPanelSource, readTabSource } from './readDragSource.ts';
import { resolveDropTarget } from './resolveDropTarget.ts';

const log = logger('Workspace');

const SELECTION_SUPPRESSED_CLASS = 'chat-drag-selection-suppressed';
/** A press on one of these works the control, and moves no panel. */
const HEADER_CONTROLS = 'button:not(.panel-header__grip), input';

/**
 * Turns the browser's drag events into drags of the layout; every other drag passes untouched. A drag from another
 * window changes nothing here before its drop, so there is nothing to undo when it moves on.
 */
export class DragController {
  hotZone: DropZone | null = null;
  /** The mark between two tabs, in px of the window. */
  insertIndicator: LayoutRect | null = null;

  readonly #with: DropCollaborators;
  #pressed: Element | null = null;
  /** The drag that began in this window, until its end. */
  #own: (DragSource & { tab: HTMLElement | null }) | null = null;
  /** The latest drag that another window has announced: its texts cannot be read before the drop. */
  #announced: CarriedDrag | null = null;
  /** That drag with its records, while it is over this workspace. */
  #foreign: CarriedDrag | null = null;

  constructor(collaborators: DropCollaborators) {
    this.#with = collaborators;
    makeAutoObservable(this, { insertIndicator: observableStruct }, STORE_OPTIONS);
  }

  install(root: HTMLElement, signal: AbortSignal): void {
    // What windows left behind that closed in a drag; it can be a whole edited file.
    if (!this.#with.store.isDetachedWindow) clearAllDragStates();
    const options = { capture: true, signal };
    const listen = (
      type: 'dragstart' | 'dragenter' | 'dragover' | 'drop',
      handle: (event: DragEvent, element: Element) => void,
    ) => {
      const handleInside = (event: DragEvent) => {
        const element = event.target instanceof Element ? event.target : null;
        const isInside = element && (root.contains(element) || element.closest(`.${COMPACT_TAB_MENU_CLASS}`));
        if (isInside) handle(event, element);
        else this.#handleDragLeave();
      };
      addEventListener(type, action(handleInside), options);
    };
    listen('dragstart', (event, element) => this.#handleDragStart(event, element));
    listen('dragenter', (event, element) => this.#handleDragMove(event, element, root));
    listen('dragover', (event, element) => this.#handleDragMove(event, element, root));
    listen('drop', (event, element) => this.#handleDrop(event, element, root));
    addEventListener(
      'dragleave',
      action(({ relatedTarget }: DragEvent) => relatedTarget || this.#handleDragLeave()),
      options,
    );
    addEventListener(
      'mousedown',
      ({ target }) => {
        this.#pressed = target instanceof Element ? target : null;
      },
      options,
    );
    signal.addEventListener(
      'abort',
      action(() => this.#reset()),
    );
  }

  /** There is one pointer: whatever was being dragged is over, even if its end was never heard. */
  hearDragStart(drag: CarriedDrag): void {
    this.endOwnDrag();
    this.#reset();
    this.#announced = drag;
  }

  hearDragEnd(sourceClientId: string): void {
    const isFromThere = (drag: CarriedDrag | null) =>
      drag && payloadOf(drag).sourceClientId === sourceClientId;
    if (isFromThere(this.#announced)) this.#announced = null;
    if (isFromThere(this.#foreign)) this.#reset();
  }

  endOwnDrag(): void {
    if (!this.#own) return;
    clearStash(this.#own.carried);
    this.#own.tab?.removeAttribute('data-dragged');
    this.#own = null;
    this.#reset();
    document.body.classList.remove(SELECTION_SUPPRESSED_CLASS);
    this.#with.link.postWindowingMessage({
      type: 'drag-end',
      sourceClientId: this.#with.store.windowClientId,
    });
  }

  get #drag() {
    return this.#with.store.layout.drag;
  }

  /** The store's drag begins only with the first move: the browser drops a drag whose source changes at its start. */
  #handleDragStart(event: DragEvent, element: Element): void {
    const { store, link } = this.#with;
    this.endOwnDrag();
    const tab = element.closest<HTMLElement>('[data-layout-tab-id]');
    const handle = tab ?? element.closest<HTMLElement>('[data-layout-panel-draggable]');
    if (!handle || !event.dataTransfer) return;
    const isOnControl = this.#pressed?.closest(HEADER_CONTROLS);
    const source = tab ? readTabSource(store, tab) : !isOnControl && readPanelSource(store, handle);
    if (!source) {
      event.preventDefault();
      return;
    }
    const carried = stashDrag(source.carried);
    this.#own = { ...source, carried, tab };
    writeDragData(event.dataTransfer, carried);
    if (!tab) {
      const grab = (extent: number, most: number) => clamp(Math.round(extent), 8, most);
      event.dataTransfer.setDragImage(
        handle,
        grab(handle.clientWidth / 4, 24),
        grab(handle.clientHeight / 2, 18),
      );
    }
    // On the element itself: once a move has redrawn the tab elsewhere, the end is told to nothing around it.
    element.addEventListener(
      'dragend',
      action(() => this.endOwnDrag()),
      { once: true },
    );
    document.body.classList.add(SELECTION_SUPPRESSED_CLASS);
    link.postWindowingMessage({ type: 'drag-start', sourceClientId: store.windowClientId, ...carried });
  }

  #handleDragMove(event: DragEvent, element: Element, root: HTMLElement): void {
    const dragged = this.#follow(event, element, root);
    if (!dragged || !event.dataTransfer) return;
    const { dropTarget, dropPreviewRect } = this.#drag;
    const canDrop = this.hotZone ?? (dragged.type === 'externalPanel' ? dropPreviewRect : dropTarget);
    event.dataTransfer.dropEffect = canDrop ? 'move' : 'none';
  }

  #handleDrop(event: DragEvent, element: Element, root: HTMLElement): void {
    const dragged = this.#follow(event, element, root);
    if (!dragged) return;
    const { hotZone: zone } = this;
    const { dropTarget: target } = this.#drag;
    const foreign = this.#foreign;
    if (!foreign && !zone) this.#drag.commitDragging();
    this.endOwnDrag();
    this.#reset();
    this.#announced = null;
    if (foreign?.dragKind === 'panel') {
      if (target)
        log.inBackground('Taking in a panel', dropForeignPanel(this.#with, foreign.panelPayload, target));
    } else if (foreign) {
      if (zone) dropForeignTabOnZone(this.#with, foreign.tabPayload, zone);
      else if (target) dropForeignTab(this.#with, foreign.tabPayload, target);
    } else if (zone) dropOnZone(this.#with, dragged, zone);
  }

  /** This window's own drag goes on outside the workspace; another window's is let go until it comes back. */
  #handleDragLeave(): void {
    if (this.#foreign) this.#reset();
    else this.#clearDropPreview();
  }

  /** Takes the event when it belongs to a drag of the layout, and aims that drag at the place under the pointer. */
  #follow(event: DragEvent, element: Element, root: HTMLElement): Dragged | null {
    const dragged = event.dataTransfer && this.#takeUp(event.dataTransfer);
    if (!dragged) return null;
    event.preventDefault();
    // The drag carries text too, which the composer or a terminal under the pointer would take.
    event.stopPropagation();
    const { clientX: x, clientY: y } = event;
    this.hotZone = dragged.type === 'externalPanel' ? null : findZoneAt(root, x, y);
    const place = this.hotZone ? null : resolveDropTarget(dragged, element, x, y);
    this.#drag.setDropTarget(place?.target ?? null);
    this.insertIndicator = place?.indicatorRect ?? null;
    return dragged;
  }

  #takeUp(data: DataTransfer): Dragged | null {
    // The types tell a drag whose end was never heard from the files that are being dragged now.
    const current = [this.#own?.carried, this.#foreign, this.#announced].find(
      (drag) => drag && listsDragType(data, drag),
    );
    const carried = current ?? readDragData(data);
    if (!carried) {
      this.#reset();
      return null;
    }
    if (carried === this.#own?.carried) {
      if (!this.#drag.isDragging) this.#drag.startDragging(this.#own.dragged);
      this.#own.tab?.toggleAttribute('data-dragged', true);
    } else if (
      carried !== this.#foreign &&
      payloadOf(carried).sourceClientId !== this.#with.store.windowClientId
    ) {
      const foreign = completeDrag(carried);
      this.#foreign = foreign;
      this.#drag.startDragging(
        foreign.dragKind === 'tab'
          ? { type: 'tab', tab: foreign.tabPayload }
          : { type: 'externalPanel', kind: foreign.panelPayload.kind },
      );
    }
    return this.#drag.dragged;
  }

  #clearDropPreview(): void {
    this.#drag.setDropTarget(null);
    this.hotZone = null;
    this.insertIndicator = null;
  }

  #reset(): void {
    this.#clearDropPreview();
    this.#drag.clearDragging();
    this.#foreign = null;
  }
}

/** The zones take no pointer input, so that a panel beneath them can still be a target. */
function findZoneAt(root: HTMLElement, x: number, y: number): DropZone | null {
  const isUnderPointer = (zone: DropZone) => {
    const rect = root.querySelector(`[data-drop-zone="${zone}"]`)?.getBoundingClientRect();
    return rect && determineDropDirection(rect, x, y);
  };
  return (['trash', 'detach'] as const).find(isUnderPointer) ?? null;
}
