import { beginEdit, editByCommand } from '../shell/undo/keepTextHistories.ts';
import { toEditorText } from './lineEnds.ts';

const DEFAULT_LINE_HEIGHT = 16;
/** Lines that stay in view beyond a match that was scrolled to. */
const MARGIN_LINES = 2;

/** Leaves the focus in the text area and the caret behind `text`. */
export function replaceSelectionInTextarea(textarea: HTMLTextAreaElement, text: string): void {
  textarea.focus();
  // The browser inserts line by line, which takes seconds for a long text.
  if (!/[\r\n]/.test(text) && editByCommand('insertText', text)) return;
  beginEdit(textarea);
  textarea.setRangeText(toEditorText(text), textarea.selectionStart, textarea.selectionEnd, 'end');
  textarea.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

/** What Tab does: types one, or moves the selected lines; with `isOut` it moves the caret's line back too. */
export function indentInTextarea(textarea: HTMLTextAreaElement, isOut: boolean): void {
  const { value, selectionStart, selectionEnd } = textarea;
  if (!isOut && !value.slice(selectionStart, selectionEnd).includes('\n')) {
    replaceSelectionInTextarea(textarea, '\t');
    return;
  }
  const start = value.lastIndexOf('\n', selectionStart - 1) + 1;
  const lines = value.slice(start, selectionEnd);
  const moved = isOut ? lines.replace(/^(\t| {1,4})/gm, '') : lines.replace(/^(?=.)/gm, '\t');
  if (moved === lines) return;
  textarea.setSelectionRange(start, selectionEnd);
  replaceSelectionInTextarea(textarea, moved);
  if (selectionStart < selectionEnd) textarea.setSelectionRange(start, start + moved.length);
}

/** Selects a match and brings its line into view. The focus stays where it is. */
export function revealTextareaMatch(
  textarea: HTMLTextAreaElement,
  value: string,
  start: number,
  end: number,
): void {
  textarea.setSelectionRange(start, end);
  const lineHeight = Number.parseFloat(getComputedStyle(textarea).lineHeight) || DEFAULT_LINE_HEIGHT;
  const top = lineOf(value, start) * lineHeight;
  const bottom = top + lineHeight;
  const { scrollTop, clientHeight } = textarea;
  if (top < scrollTop) textarea.scrollTop = top - MARGIN_LINES * lineHeight;
  else if (bottom > scrollTop + clientHeight)
    textarea.scrollTop = bottom - clientHeight + MARGIN_LINES * lineHeight;
}

/** The first line is 0. */
export function lineOf(text: string, offset: number): number {
  let line = 0;
  for (let at = text.indexOf('\n'); at >= 0 && at < offset; at = text.indexOf('\n', at + 1)) line++;
  return line;
}
