/*
 * Evaluates the expressions and conditions of a template against a chain of scopes. A path starts
 * at the innermost scope that has its first name and is followed member by member; the value then
 * passes through its filters and becomes text, or is judged true or false. A name that is not
 * found becomes undefined and prints as nothing.
 */
import { isPlainObject } from '../../util/plainObject.ts';

/** The top-level variables by name; a loop lays its own over those around it. */
export interface Scope {
  variables: Readonly<Record<string, unknown>>;
  outer?: Scope;
}

const RECORD_PLACEHOLDER = '[object Object]';

function findHolder(scope: Scope | undefined, name: string): Scope['variables'] | undefined {
  // Gives the record that owns the name rather than the value, so an inner variable that is null
  // or undefined still hides an outer one.
  return !scope || Object.hasOwn(scope.variables, name) ? scope?.variables : findHolder(scope.outer, name);
}

/** The value at a dotted path. Only own members count: "constructor" leads nowhere. */
export function resolve(path: string, scope: Scope): unknown {
  const segments = path.trim().split('.');
  return segments.reduce<unknown>(
    (value, segment) =>
      typeof value === 'object' && value !== null && Object.hasOwn(value, segment)
        ? Reflect.get(value, segment)
        : undefined,
    findHolder(scope, segments[0]!),
  );
}

/** What a path with its filters prints. */
export function evalExpr(expression: string, scope: Scope): string {
  const [path = '', ...filters] = expression.split('|');
  const value = applyFilters(resolve(path, scope), filters, scope);
  if (Array.isArray(value)) return value.map(plainText).join(', ');
  return isPlainObject(value) ? JSON.stringify(value) : plainText(value);
}

function applyFilters(found: unknown, filters: string[], scope: Scope): unknown {
  return filters.reduce((value, filter) => {
    const [, name, argument = ''] = /^(\w+)\s*(?:\((.*)\))?$/s.exec(filter.trim()) ?? [];
    switch (name) {
      case 'default': {
        if ((value ?? '') !== '') return value;
        const fallback = unquote(argument);
        // The quotes are gone by now, so even a quoted fallback yields a variable's value when a
        // variable has that name.
        return findHolder(scope, fallback) ? resolve(fallback, scope) : fallback;
      }
      case 'upper':
        return plainText(value).toUpperCase();
      case 'lower':
        return plainText(value).toLowerCase();
      case 'length':
        return Array.isArray(value) || typeof value === 'string' ? value.length : 0;
      default:
        return value;
    }
  }, found);
}

/** The text without one quotation mark at each of its ends. */
export function unquote(text: string): string {
  return text.replace(/^['"]|['"]$/g, '');
}

function plainText(value: unknown): string {
  if (Array.isArray(value)) return value.map(plainText).join(',');
  return isPlainObject(value) ? RECORD_PLACEHOLDER : String(value ?? '');
}

/** Whether a path has a true value, or a comparison with "==" or "!=" holds. */
export function evalCond(condition: string, scope: Scope): boolean {
  const text = condition.trim();
  // The search skips the first character, so the left side is never empty, and adding 1 turns "not
  // found" (-1) into 0. In "ten == 10" it finds 3, so the operator stands at 4.
  const at = text.slice(1).search(/[=!]=./s) + 1;
  if (at === 0) {
    const value = resolve(text, scope);
    return Array.isArray(value) ? value.length > 0 : Boolean(value);
  }
  const isEqual = looselyEqual(resolve(text.slice(0, at), scope), operand(text.slice(at + 2).trim(), scope));
  return isEqual === (text[at] === '=');
}

function operand(text: string, scope: Scope): unknown {
  if (/^['"]/.test(text) && /['"]$/.test(text)) return unquote(text);
  // Only whole numbers are literals here; a bare word such as true is looked up as a variable.
  return /^-?\d+$/.test(text) ? Number(text) : resolve(text, scope);
}

function looselyEqual(left: unknown, right: unknown): boolean {
  const [a, b] = [left ?? null, right ?? null];
  if (a === null || b === null || typeof a === typeof b) return a === b;
  if (typeof a === 'object') return looselyEqual(plainText(a), b);
  if (typeof b === 'object') return looselyEqual(a, plainText(b));
  // Primitives of different types meet here: '10' equals 10, while text that is no number becomes
  // NaN and equals nothing.
  return Number(a) === Number(b);
}
