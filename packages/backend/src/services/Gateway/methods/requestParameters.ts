/*
 * Reads single parameters out of a request whose content is unknown until checked. A reader
 * returns the value with its proper type or throws a BAD_REQUEST error whose message names the
 * parameter, so a method can use the result without further checks. The order in which a method
 * calls its readers decides which mistake the client hears of first. Optional readers return
 * undefined for an absent value.
 */
import { COMMAND_POLICY_LIST_NAMES, type CommandPolicyListName } from '@tovrel/shared/tools/commandPolicy.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';

/** The parameters of a request as they came, whatever they hold. */
export type RequestParameters = Readonly<PlainObject>;

/**
 * Returns the error instead of throwing it; the `throw` at the call site is what lets the compiler
 * narrow the value afterwards.
 */
export function badRequest(message: string): WebSocketRpcError {
  return new WebSocketRpcError('BAD_REQUEST', message);
}

/** What is no object has no members. */
export function asRequestParameters(params: unknown): RequestParameters {
  return isPlainObject(params) ? params : {};
}

/** A text of at least one character, blanks included. */
export function readStringParam(params: RequestParameters, name: string): string {
  const value = params[name];
  if (typeof value !== 'string' || value === '') throw missingOrInvalid(name);
  return value;
}

/**
 * Both bounds are inclusive. The type is checked first: 80.5 or the text "1" is invalid, while 0
 * with a `min` of 1 is out of range.
 */
export function readIntegerParam(params: RequestParameters, name: string, min: number, max: number): number {
  const value = params[name];
  if (typeof value !== 'number' || !Number.isInteger(value)) throw missingOrInvalid(name);
  if (value < min || value > max) throw badRequest(`Parameter out of range: ${name}`);
  return value;
}

export function readObjectParam(params: RequestParameters, name: string): PlainObject {
  const value = params[name];
  if (!isPlainObject(value)) throw missingOrInvalid(name);
  return value;
}

export function readPolicyListNameParam(params: RequestParameters, name: string): CommandPolicyListName {
  const listName = COMMAND_POLICY_LIST_NAMES.find((known) => known === params[name]);
  if (!listName) throw badRequest(`${name} must be one of allowlist|denylist|asklist.`);
  return listName;
}

/** Here alone null counts as absent: a client that has no limit may say so. */
export function readOptionalPositiveIntegerParam(
  params: RequestParameters,
  name: string,
): number | undefined {
  // Turns null into undefined and leaves 0 alone, so 0 is still refused below.
  const value = params[name] ?? undefined;
  if (value === undefined) return undefined;
  if (typeof value === 'number' && Number.isInteger(value) && value > 0) return value;
  throw badRequest(`${name} must be a positive integer when provided.`);
}

/**
 * Null is refused here, as it is no text; an empty text passes.
 */
export function readOptionalStringParam(params: RequestParameters, name: string): string | undefined {
  const value = params[name];
  if (value === undefined || typeof value === 'string') return value;
  throw badRequest(`${name} must be string when provided.`);
}

export function readOptionalBooleanParam(params: RequestParameters, name: string): boolean | undefined {
  const value = params[name];
  if (value === undefined || typeof value === 'boolean') return value;
  throw badRequest(`${name} must be boolean when provided.`);
}

export function readOptionalChoiceParam<Choice extends string>(
  params: RequestParameters,
  name: string,
  choices: readonly Choice[],
): Choice | undefined {
  const value = params[name];
  if (value === undefined) return undefined;
  // Returns the entry of `choices` and not the raw value, which gives the result its type without
  // a cast.
  const choice = choices.find((known) => known === value);
  if (choice !== undefined) return choice;
  // Two choices read `"copy" or "move"`; three read `"error", "overwrite", or "rename"`. Clients
  // see this text, and tests compare it word for word.
  const list = new Intl.ListFormat('en', { type: 'disjunction' }).format(choices.map((one) => `"${one}"`));
  throw badRequest(`${name} must be ${list} when provided.`);
}

/** For flags and texts whose refusal has a text of its own; an empty text passes. */
export function readBooleanParam(params: RequestParameters, name: string): boolean {
  const value = params[name];
  if (typeof value !== 'boolean') throw badRequest(`${name} must be boolean.`);
  return value;
}

export function readAnyStringParam(params: RequestParameters, name: string): string {
  const value = params[name];
  if (typeof value !== 'string') throw badRequest(`${name} must be string.`);
  return value;
}

export function readStringListParam(params: RequestParameters, name: string, refusal: string): string[] {
  const value = params[name];
  // An empty list passes, since `every` holds for it; a caller that needs an entry has to check
  // for one. The list is returned as it came, not copied.
  if (Array.isArray(value) && value.every((entry) => typeof entry === 'string')) return value;
  throw badRequest(refusal);
}

function missingOrInvalid(name: string): WebSocketRpcError {
  return badRequest(`Missing or invalid parameter: ${name}`);
}
