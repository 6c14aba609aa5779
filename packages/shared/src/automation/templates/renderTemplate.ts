/*
 * Turns a template into text by walking its tokens in order: text is copied, expressions are
 * evaluated, and a block renders its body by recursion, a loop with a new scope for each pass and
 * a condition in the scope around it. Other tags print nothing. A separate check walks the same
 * tokens without any values and reports a block left open.
 */
import { isPlainObject } from '../../util/plainObject.ts';
import { evalCond, evalExpr, resolve, type Scope } from './expressions.ts';
import { type Token, tokenize } from './tokenize.ts';

/** Fills a template; fails, without any output, at a block that it reaches and that is never closed. */
export function renderTemplate(template: string, variables: Record<string, unknown> = {}): string {
  return render(tokenize(template), { variables });
}

/** What is wrong with the template and in which line, whatever values it will be given; nothing when it is sound. */
export function findTemplateFault(template: string): string | undefined {
  // A stack of the blocks still open. Only the end of the innermost one closes anything; an end
  // tag of the other kind is passed over.
  const open: Token[] = [];
  for (const token of tokenize(template)) {
    if (token.keyword === 'for' || token.keyword === 'if') open.push(token);
    else if (token.keyword === `end${open.at(-1)?.keyword}`) open.pop();
  }
  const unclosed = open.at(-1);
  if (!unclosed) return undefined;
  return `${unbalanced(unclosed)} (line ${template.slice(0, unclosed.offset).split('\n').length})`;
}

function unbalanced({ keyword }: Token): string {
  return `Unbalanced {% ${keyword} %}: missing {% end${keyword} %}`;
}

function render(tokens: readonly Token[], scope: Scope): string {
  let output = '';
  for (let index = 0; index < tokens.length; index++) {
    const token = tokens[index]!;
    if (token.kind === 'text') output += token.text;
    else if (token.kind === 'expression') output += evalExpr(token.text, scope);
    else if (token.keyword === 'for' || token.keyword === 'if') {
      // Looked up before the condition is judged, so an unclosed block fails even when its body
      // would not be rendered.
      const end = findMatchingEnd(tokens, index);
      const body = tokens.slice(index + 1, end);
      if (token.keyword === 'if') output += render(chooseBranch(token, body, scope), scope);
      else
        for (const variables of passesOf(token.text, scope))
          output += render(body, { variables, outer: scope });
      index = end;
    }
  }
  return output;
}

/** Only tags of the block's own kind count. */
function findMatchingEnd(tokens: readonly Token[], start: number): number {
  const opener = tokens[start]!;
  const closer = `end${opener.keyword}`;
  let depth = 0;
  // Starts at the opener itself, which raises the depth to 1, so the end that brings it back to 0
  // is the opener's own.
  for (let index = start; index < tokens.length; index++) {
    const { keyword } = tokens[index]!;
    if (keyword === opener.keyword) depth++;
    else if (keyword === closer && --depth === 0) return index;
  }
  throw new Error(unbalanced(opener));
}

/** The loop variables of each pass. */
function passesOf(header: string, scope: Scope): Scope['variables'][] {
  const pairs = /^for\s+(\w+)\s*,\s*(\w+)\s+in\s(.+)\.items\(\)$/s.exec(header);
  if (pairs) {
    const value = resolve(pairs[3]!, scope);
    const entries = typeof value === 'object' && value !== null ? Object.entries(value) : [];
    return entries.map(([key, member]) => ({ [pairs[1]!]: key, [pairs[2]!]: member }));
  }
  const single = /^for\s+(\w+)\s+in\s(.+)$/s.exec(header);
  // A header that fits neither form gives no passes, so the body is left out.
  return single ? itemsOf(resolve(single[2]!, scope)).map((item) => ({ [single[1]!]: item })) : [];
}

function itemsOf(collection: unknown): unknown[] {
  if (Array.isArray(collection) || typeof collection === 'string') return [...collection];
  return isPlainObject(collection) ? Object.entries(collection).map(([key, value]) => ({ key, value })) : [];
}

function chooseBranch(opener: Token, body: readonly Token[], scope: Scope): Token[] {
  const { branches, otherwise } = splitIfElse(opener, body);
  // Drops the leading "if" or "elif". The search stops at the first condition that holds, so later
  // ones are not evaluated.
  const taken = branches.find(({ tag }) => evalCond(tag.text.replace(/^\w+\s+/, ''), scope));
  return taken?.tokens ?? otherwise;
}

/** An "elif" is tried before the "else", wherever that stands. */
function splitIfElse(opener: Token, body: readonly Token[]) {
  // Refers to the list that receives tokens at the moment; elif and else switch it, while the tags
  // of a nested if are kept in it for the later render call.
  let filled: Token[] = [];
  const branches = [{ tag: opener, tokens: filled }];
  const otherwise: Token[] = [];
  let depth = 0;
  for (const token of body) {
    if (token.keyword === 'if') depth++;
    else if (token.keyword === 'endif') depth = Math.max(0, depth - 1);

    if (depth === 0 && token.keyword === 'elif') {
      filled = [];
      branches.push({ tag: token, tokens: filled });
    } else if (depth === 0 && token.keyword === 'else') filled = otherwise;
    else filled.push(token);
  }
  return { branches, otherwise };
}
