import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { RE2JS, RE2Set } from 're2js';

// Patterns that users and models write run on an engine whose time is linear in the text, so that none can stop every
// tab. Only what it cannot compile (back-references, look-around) goes to the built-in one. In both, "^" and "$" also
// match at line breaks.

export interface UserPattern {
  test(text: string): boolean;
  /** The first group of the first match, or the whole match when no such group took part. */
  capture(text: string): string | undefined;
}

/** The compiled pattern; nothing for a text that is no regular expression. */
export function compileUserPattern(source: string): UserPattern | undefined {
  const linear = compileLinear(source);
  if (linear) {
    const prepare = namesCarriageReturn(source) ? (text: string) => text : unifyLineBreaks;
    return {
      test: (text) => linear.test(prepare(text)),
      capture(text) {
        const match = linear.matcher(prepare(text));
        if (!match.find()) return undefined;
        const group = match.groupCount() > 0 && match.start(1) >= 0 ? 1 : 0;
        return text.slice(match.start(group), match.end(group));
      },
    };
  }
  if (findBuiltInFault(source)) return undefined;
  const builtIn = new RegExp(source, 'm');
  return {
    test: (text) => builtIn.test(text),
    capture(text) {
      const match = builtIn.exec(text);
      return match?.[1] ?? match?.[0];
    },
  };
}

/** Why the text is no regular expression; nothing when it is one. */
export function findPatternFault(source: string): string | undefined {
  return compileLinear(source) ? undefined : findBuiltInFault(source);
}

export interface SoughtText {
  text: string;
  /** A text that is no regular expression is sought as it stands all the same. */
  isRegex: boolean;
}

/** A function that answers the positions, in rising order, of the entries that a text holds; it reads the text once. */
export function compileUserPatternSet(entries: readonly SoughtText[]): (text: string) => number[] {
  const set = new RE2Set(RE2Set.UNANCHORED, RE2JS.MULTILINE);
  const inSet: number[] = [];
  const apart: [position: number, test: (text: string) => boolean][] = [];
  for (const [position, { text, isRegex }] of entries.entries()) {
    const pattern = isRegex ? compileUserPattern(text) : undefined;
    const fitsSet = pattern ? !namesCarriageReturn(text) && compileLinear(text) : !/[\r\n]/.test(text);
    if (fitsSet) {
      set.add(pattern ? RE2JS.translateRegExp(text) : RE2JS.quote(text));
      inSet.push(position);
    } else apart.push([position, pattern?.test ?? ((searched) => searched.includes(text))]);
  }
  if (inSet.length > 0) set.compile();
  return (text) => {
    const found = inSet.length > 0 ? set.match(unifyLineBreaks(text)).map((index) => inSet[index]!) : [];
    for (const [position, test] of apart) if (test(text)) found.push(position);
    return found.sort((a, b) => a - b);
  };
}

function compileLinear(source: string, flags = RE2JS.MULTILINE): RE2JS | undefined {
  try {
    return RE2JS.compile(RE2JS.translateRegExp(source), flags);
  } catch {
    return undefined;
  }
}

function findBuiltInFault(source: string): string | undefined {
  try {
    new RegExp(source);
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

/** The linear engine knows only the line feed as a line break, and terminals put a carriage return before it. */
function unifyLineBreaks(text: string): string {
  return text.replaceAll('\r', '\n');
}

function namesCarriageReturn(source: string): boolean {
  return /\r|\\r|\\x0[dD]/.test(source);
}

/** A search without line anchors on the linear engine alone; nothing for a pattern that it cannot compile. */
export function tryCompilePattern(source: string): ((text: string) => boolean) | undefined {
  const linear = compileLinear(source, 0);
  return linear && ((text) => linear.test(text));
}
