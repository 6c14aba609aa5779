/** The word with which many prompts begin, whatever follows: of "[root@web01 ~]# " the "root@web". */
const FIRST_WORD = /[^\s\d~/<[(*]{2,}/;
const BRACKETS = /[<[(~*]*$/;
/** Others begin with the directory, or with a time or an exit code. */
const CHANGING_START = /^(?:[~/][^\s$#%>]*|\d[\d:.]*)/;

/** What directories are usually made of. */
const PATH_END = /[~/][\w.+@/-]*$/;

export interface FoundPrompt {
  start: number;
  /** Whether a part of the output may look like a part of the prompt. */
  isUnsure?: boolean;
}

/**
 * Where the prompt begins in a line that ends with it: what stands before it is output. All that is known is how the
 * prompt looked before, and the directory, the time and the exit code in it change. Undefined when nothing is as it was.
 */
export function findPrompt(line: string, known: string): FoundPrompt | undefined {
  if (!known || !line) return undefined;
  if (line.endsWith(known)) return { start: line.length - known.length };
  // It was seen behind an output.
  if (known.endsWith(line)) return { start: 0 };
  const start = CHANGING_START.exec(known)?.[0];
  if (start) return findChangedStart(line, start, known.slice(start.length));
  const word = FIRST_WORD.exec(known)?.[0];
  const index = word ? line.lastIndexOf(word) : -1;
  return index < 0 ? undefined : { start: line.slice(0, index).replace(BRACKETS, '').length };
}

function findChangedStart(line: string, known: string, rest: string): FoundPrompt | undefined {
  if (!rest || !line.endsWith(rest)) return undefined;
  const text = line.slice(0, -rest.length);
  if (/^\d/.test(known)) {
    const isAlone = /^[\d:.]*$/.test(text);
    return { start: isAlone ? 0 : Math.max(0, text.length - known.length), isUnsure: !isAlone };
  }
  const start = text.search(PATH_END);
  return start < 0 ? undefined : { start, isUnsure: start > 0 && text.lastIndexOf('/') > start };
}
