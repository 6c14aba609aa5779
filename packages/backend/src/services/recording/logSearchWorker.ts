import { parentPort, workerData } from 'node:worker_threads';
import { clipTextMiddle } from '../../util/text/clipText.ts';
import type { LineMatch, LogSearchJob, LogSearchNews } from './logSearch.ts';
import { readLineBlocks } from './readLineBlocks.ts';
import { stripAnsi } from './stripAnsi.ts';

/** Progress bars write lines of megabytes, and all that is found crosses to the main thread. */
const MATCH_CHARS = 32_768;
const CONTEXT_CHARS = 4096;

const { paths, query, regex, caseSensitive, maxMatches, contextLines } = workerData as LogSearchJob;
const pattern = regex ? compile() : undefined;
const fold = (text: string) => (caseSensitive ? text : text.toLowerCase());
const needle = fold(query);
let found = 0;

for (const path of paths) {
  tell('next file');
  if (!searchFile(path)) break;
}

function compile(): RegExp | undefined {
  try {
    return new RegExp(query, caseSensitive ? '' : 'i');
  } catch {
    // Searched for as plain text.
    return undefined;
  }
}

function tell(news: LogSearchNews): void {
  parentPort?.postMessage(news);
}

interface Hit {
  text: string;
  index: number;
}

/** Terminals end lines with a carriage return, which no "$" steps over. */
function findHit(text: string): Hit | undefined {
  // A colour may change in the midst of what people read as one text.
  if (!pattern) return findText(text) ?? findText(stripAnsi(text));
  const index = text.replace(/\r+$/, '').search(pattern);
  return index < 0 ? undefined : { text, index };
}

function findText(text: string): Hit | undefined {
  const index = fold(text).indexOf(needle);
  return index < 0 ? undefined : { text, index };
}

/** The line, or as much of a long one as may be shown, with the hit in its middle. */
function showHit({ text, index }: Hit): string {
  const start = Math.max(0, Math.min(index - MATCH_CHARS / 2, text.length - MATCH_CHARS));
  return stripAnsi(text.slice(start, start + MATCH_CHARS));
}

function asContext(line: string): string {
  return clipTextMiddle(stripAnsi(line), CONTEXT_CHARS);
}

/** Answers false when a line was left untested because enough has been found. */
function searchFile(path: string): boolean {
  /** Matches that still lack lines after them. */
  const open: LineMatch[] = [];
  let before: string[] = [];
  let line = 0;
  let isComplete = true;
  for (const { text, isCut } of readLineBlocks(path)) {
    // Most blocks hold no hit, which plain text can tell without a look at each line.
    if (!pattern && open.length === 0 && found < maxMatches && !findHit(text)) {
      line += countLines(text);
      if (contextLines > 0)
        before = [...before, ...text.split('\n').slice(-contextLines)].slice(-contextLines);
    } else {
      for (const raw of text.split('\n')) {
        line++;
        if (found >= maxMatches) isComplete = false;
        if (!isComplete && open.length === 0) return false;
        for (const match of open) match.contextAfter.push(asContext(raw));
        const hit = isComplete ? findHit(raw) : undefined;
        if (hit) {
          found++;
          open.push({
            line,
            text: showHit(hit),
            contextBefore: before.map(asContext),
            contextAfter: [],
          });
        }
        if (open[0]?.contextAfter.length === contextLines) tell(open.shift()!);
        if (contextLines > 0 && before.push(raw) > contextLines) before.shift();
      }
    }
    if (isCut) line--;
  }
  for (const match of open) tell(match);
  return isComplete;
}

function countLines(text: string): number {
  let count = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++;
  return count;
}
