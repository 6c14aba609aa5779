/** Prompts up to this length, such as "$ ", may end any text. */
export const SHORT_PROMPT_LENGTH = 2;

/** The word with which many prompts begin, whatever follows: of "[root@web01 ~]# " the "root@web". */
const FIRST_WORD = /[^\s\d~/<[(*]{2,}/;
const BRACKETS = /[<[(~*]*$/;
/** What a shell within the shell puts before the same prompt, also a "# " alone: the exit code, the user, its own name. */
const BEGINNING = /^(?:\d+\|)?(?:[\w.-]+@(?:[\w.-]+:\S*)?|\w*sh-[\d.]+)?$/;
/** The directory, the time and the exit code. */
const CHANGING = /[~/][\w.+@/-]*|\d+/g;

export interface FoundPrompt {
  start: number;
  /** Whether the end of an output may look like the beginning of this prompt. */
  isUnsure?: boolean;
}

/**
 * Where the prompt begins in a line that ends with it: what stands before it is output. All that is known is how the
 * prompt looked before, and some of it changes. Undefined when nothing is as it was.
 */
export function findPrompt(line: string, known: string): FoundPrompt | undefined {
  if (!known || !line) return undefined;
  if (line.endsWith(known)) {
    const start = line.length - known.length;
    return { start: BEGINNING.test(line.slice(0, start)) ? 0 : start };
  }
  // It was seen behind an output.
  if (known.endsWith(line)) return { start: 0 };
  const start = line.search(shapeOf(known));
  if (start >= 0) return { start, isUnsure: start > 0 && known.search(CHANGING) === 0 };
  const word = FIRST_WORD.exec(known)?.[0];
  const index = word ? line.lastIndexOf(word) : -1;
  return index < 0 ? undefined : { start: line.slice(0, index).replace(BRACKETS, '').length };
}

function shapeOf(known: string): RegExp {
  let shape = '';
  let end = 0;
  for (const { 0: part, index } of known.matchAll(CHANGING)) {
    shape += RegExp.escape(known.slice(end, index));
    // A time keeps its digits.
    if (/\d/.test(part[0]!)) shape += part.length > 1 ? `\\d{${part.length}}` : '\\d+';
    else shape += '[~/][\\w.+@/-]*';
    end = index + part.length;
  }
  return new RegExp(`${shape}${RegExp.escape(known.slice(end))}$`);
}
