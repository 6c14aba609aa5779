import { insidesOf } from './emulatorInsides.ts';

/**
 * An emulator that saves the cursor keeps that it underlines, but not with which line, and so draws none once the cursor
 * is restored.
 */
export function mendSavedStyle(emulator: object): void {
  const { _inputHandler: handler, buffers } = insidesOf(emulator);
  const { saveCursor, restoreCursor } = handler;
  handler.saveCursor = () => {
    buffers.active.savedCurAttrData.extended = handler._curAttrData.extended.clone();
    return saveCursor.call(handler);
  };
  handler.restoreCursor = () => {
    const isHandled = restoreCursor.call(handler);
    const style = handler._curAttrData;
    const { urlId } = style.extended;
    style.extended = buffers.active.savedCurAttrData.extended.clone();
    // A link is no style: it ends where the program says so.
    style.extended.urlId = urlId;
    style.updateExtended();
    return isHandled;
  };
}
