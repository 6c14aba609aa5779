import { FILE_HEADERS_ONLY, formatPatch, type StructuredPatch, structuredPatch } from 'diff';
import { cutLongLine } from './LineWindow.ts';

const CONTEXT_LINES = 3;
/** Characters between the first and the last change, old and new, that are compared without holding up others. */
const MAX_COMPARED_LENGTH = 4 * 1024 * 1024;
/** A longer diff would fill the context of most models. */
const MAX_DIFF_LENGTH = 256 * 1024;
/** Beyond it the search for the smallest diff takes too long; a plain replacement is as true. */
const MAX_EDIT_LENGTH = 2000;
/** Characters compared in one go by the engine, which is far faster than one by one. */
const COMPARED_AT_ONCE = 16 * 1024;

/** The unified diff between two versions of a file; the empty text when too much has changed to be compared. */
export function createUnifiedDiff(path: string, oldText: string, newText: string): string {
  // Only what differs goes through the diff: its work grows with all lines that it sees.
  const start = startOfChange(oldText, newText);
  const tail = lengthOfEqualEnd(oldText, newText, start);
  const oldEnd = oldText.length - tail;
  const newEnd = newText.length - tail;
  if (oldEnd + newEnd - 2 * start > MAX_COMPARED_LENGTH) return '';

  const before = oldText.slice(lineStartBefore(oldText, start, CONTEXT_LINES), start);
  const after = oldText.slice(oldEnd, lineStartBehind(oldText, oldEnd, CONTEXT_LINES));
  const oldLines = oldText.slice(start, oldEnd);
  const newLines = newText.slice(start, newEnd);
  const patch =
    structuredPatch(path, path, before + oldLines + after, before + newLines + after, undefined, undefined, {
      context: CONTEXT_LINES,
      maxEditLength: MAX_EDIT_LENGTH,
    }) ?? replacementPatch(path, before, oldLines, newLines, after);
  const linesAbove = countLines(oldText.slice(0, start - before.length));
  for (const hunk of patch.hunks) {
    hunk.oldStart += linesAbove;
    hunk.newStart += linesAbove;
  }
  return formatPatch(patch, FILE_HEADERS_ONLY);
}

/** The start of the first line that differs. */
function startOfChange(a: string, b: string): number {
  const length = Math.min(a.length, b.length);
  let equal = 0;
  while (equal < length && b.startsWith(a.slice(equal, equal + COMPARED_AT_ONCE), equal)) {
    equal += COMPARED_AT_ONCE;
  }
  while (equal < length && a.charCodeAt(equal) === b.charCodeAt(equal)) equal++;
  return lineStartBefore(a, Math.min(equal, length), 0);
}

/** The length of the whole lines at the end that both texts share, without reaching back over `start`. */
function lengthOfEqualEnd(a: string, b: string, start: number): number {
  const length = Math.min(a.length, b.length) - start;
  const isEqual = (from: number, to: number) =>
    a.slice(a.length - to, a.length - from) === b.slice(b.length - to, b.length - from);
  let equal = 0;
  while (equal + COMPARED_AT_ONCE <= length && isEqual(equal, equal + COMPARED_AT_ONCE)) {
    equal += COMPARED_AT_ONCE;
  }
  while (equal < length && isEqual(equal, equal + 1)) equal++;
  const lineFeed = a.indexOf('\n', a.length - equal);
  return lineFeed === -1 ? 0 : a.length - lineFeed - 1;
}

/** The start of the line that holds `place`, or of the one `count` lines above it. */
function lineStartBefore(text: string, place: number, count: number): number {
  let start = place;
  for (let line = 0; line <= count && start > 0; line++) {
    const end = line === 0 ? start : start - 1;
    start = end > 0 ? text.lastIndexOf('\n', end - 1) + 1 : 0;
  }
  return start;
}

/** The start of the line `count` lines below the one that starts at `place`. */
function lineStartBehind(text: string, place: number, count: number): number {
  let start = place;
  for (let line = 0; line < count; line++) {
    const end = text.indexOf('\n', start);
    if (end === -1) return text.length;
    start = end + 1;
  }
  return start;
}

function countLines(text: string): number {
  let count = 0;
  for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', end + 1)) count++;
  return count;
}

function replacementPatch(
  path: string,
  before: string,
  oldLines: string,
  newLines: string,
  after: string,
): StructuredPatch {
  const lines = [
    ...markLines(' ', before),
    ...markLines('-', oldLines),
    ...markLines('+', newLines),
    ...markLines(' ', after),
  ];
  const count = (mark: string) => lines.filter((line) => line[0] === ' ' || line[0] === mark).length;
  return {
    oldFileName: path,
    newFileName: path,
    oldHeader: undefined,
    newHeader: undefined,
    hunks: [{ oldStart: 1, oldLines: count('-'), newStart: 1, newLines: count('+'), lines }],
  };
}

function markLines(mark: string, text: string): string[] {
  if (text === '') return [];
  const lines = text.split('\n').map((line) => mark + line);
  if (text.endsWith('\n')) lines.pop();
  else lines.push('\\ No newline at end of file');
  return lines;
}

/** The diff for a chat: without the indentation that all lines share, its long lines cut, and empty where it is too long. */
export function trimDiff(diff: string): string {
  const lines = diff.split('\n').map(cutLongLine);
  const isContent = (line: string) => /^[-+ ]/.test(line) && !/^(?:---|\+\+\+)/.test(line);
  const common = lines
    .filter((line) => isContent(line) && line.slice(1).trim() !== '')
    .reduce(
      (least, line) => Math.min(least, line.length - 1 - line.slice(1).trimStart().length),
      Number.POSITIVE_INFINITY,
    );
  const trimmed = lines.map((line) => (isContent(line) ? line[0] + line.slice(1 + common) : line)).join('\n');
  return trimmed.length > MAX_DIFF_LENGTH ? '' : trimmed;
}
