import { toEditorText } from './lineEnds.ts';

const DEFAULT_LINE_HEIGHT = 16;
/** Lines that stay in view beyond a match that was scrolled to. */
const MARGIN_LINES = 2;

/** Leaves the focus in the text area and the caret behind `text`. */
export function replaceSelectionInTextarea(
  textarea: HTMLTextAreaElement,
  text: string,
  onNextValue: (value: string) => void,
): void {
  textarea.focus();
  // The user can undo what comes as an input, while a set value takes away the whole history. But the browser inserts
  // line by line, which takes seconds for a long text, and nothing at all while the text is being saved.
  if (!/[\r\n]/.test(text) && document.execCommand('insertText', false, text)) return;
  textarea.setRangeText(toEditorText(text), textarea.selectionStart, textarea.selectionEnd, 'end');
  onNextValue(textarea.value);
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
