import { insidesOf, type PlainRendererInsides } from '@tovrel/shared/terminals/emulatorInsides.ts';
import type { Terminal } from '@xterm/xterm';

/** Mends the renderer that draws without a graphics processor, also where it takes over from one that had it. */
export function mendPlainRenderer(term: Terminal): void {
  const core = insidesOf(term);
  const createRenderer = core._createRenderer;
  core._createRenderer = () => {
    const renderer = createRenderer.call(core);
    mendReversedText(renderer);
    mendClearedSelection(renderer);
    mendWidths(renderer);
    return renderer;
  };
}

/** It takes reversed text of the default colour for the colour of its background, and turns it grey to be readable. */
function mendReversedText({ _rowFactory: rows }: PlainRendererInsides): void {
  const applyMinimumContrast = rows._applyMinimumContrast;
  rows._applyMinimumContrast = (element, behind, color, cell, ...overrides) => {
    const { foreground, background } = rows._themeService.colors;
    const shown = cell.isInverse() && color === foreground ? background : color;
    return applyMinimumContrast.call(rows, element, behind, shown, cell, ...overrides);
  };
}

/** It remembers a selection that is gone, and draws it again when the terminal changes its size. */
function mendClearedSelection(renderer: PlainRendererInsides): void {
  const handleSelectionChanged = renderer.handleSelectionChanged;
  renderer.handleSelectionChanged = (start, end, isColumns) => {
    if (!start || !end) renderer._selectionRenderModel.clear();
    handleSelectionChanged.call(renderer, start, end, isColumns);
  };
}

/** It has no glyphs to draw anew, but keeps the widths of letters that a stand-in drew while their font was loading. */
function mendWidths(renderer: PlainRendererInsides): void {
  renderer.clearTextureAtlas = () => renderer.handleCharSizeChanged();
}
