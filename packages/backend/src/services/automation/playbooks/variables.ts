import type { Playbook, PlaybookParam } from '@tovrel/shared/automation/automation.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { compileUserPattern } from '../../../util/text/userPatterns.ts';
import { hideParamValues } from '../../redaction/automationArguments.ts';

export type Variables = Readonly<Record<string, string>>;

/** "param.host" and "host" name the same variable. */
export function lookUp(variables: Variables, reference: string): string | undefined {
  const name = [reference, reference.replace(/^param\./, '')].find((key) => Object.hasOwn(variables, key));
  return name === undefined ? undefined : variables[name];
}

/**
 * The value of each declared parameter that has one: the one supplied, unless it is empty, else its default. An empty
 * default of a secret is none: it stands for a stored one that cannot be read here.
 */
export function knownParams(params: readonly PlaybookParam[] = [], supplied: Variables = {}): Variables {
  return Object.fromEntries(
    params.flatMap(({ name, defaultValue, secret }) => {
      const value = lookUp(supplied, name) || (secret ? defaultValue || undefined : defaultValue);
      return value === undefined ? [] : [[name, value]];
    }),
  );
}

/** The same, but fails for a parameter that has no value. */
export function resolveParams(params: readonly PlaybookParam[] = [], supplied: Variables = {}): Variables {
  const values = knownParams(params, supplied);
  const missing = params.find(({ name }) => !Object.hasOwn(values, name));
  if (missing) throw new Error(`Playbook parameter "${missing.name}" has no value and no default.`);
  return values;
}

export function maskSecrets(params: PlaybookParam[] | undefined, values: Variables): Record<string, string> {
  return hideParamValues(values, { params });
}

export function secretValues(params: readonly PlaybookParam[] = [], values: Variables): string[] {
  return params.flatMap(({ name, secret }) => (secret && lookUp(values, name)) || []);
}

/**
 * Fills the placeholders of a command; one without a variable stays as it is. `insert` is handed the command as far as
 * it is built and what follows the placeholder, and answers what stands for the value there.
 */
export function substituteVars(
  command: string,
  variables: Variables,
  insert: (name: string, value: string, before: string, after: string) => string = (_name, value) => value,
): string {
  let built = '';
  let position = 0;
  for (const match of command.matchAll(/\{\{\s*(?:param\.)?([A-Za-z_]\w*)\s*\}\}/g)) {
    const value = lookUp(variables, match[1]!);
    if (value === undefined) continue;
    built += command.slice(position, match.index);
    position = match.index + match[0].length;
    built += insert(match[1]!, value, built, command.slice(position));
  }
  return built + command.slice(position);
}

/** What exports a step's environment before its command, in the syntax of a POSIX shell. */
export function buildEnvPrefix(
  env: Variables = {},
  values: Variables = {},
  quote: (value: string) => string = quotePosixWord,
): string {
  const fill = (text: string) =>
    text.replace(/\{\{\s*([\w.]+)\s*\}\}/g, (_, name) => lookUp(values, name) ?? '');
  return Object.entries(env)
    .map(([name, value]) => `export ${name}=${quote(fill(value))} && `)
    .join('');
}

/** A value out of a command's output: by a regular expression, or the rest of the line behind a text. */
export function captureVar(output: string, pattern: string, useRegex = false): string | undefined {
  if (useRegex) return compileUserPattern(pattern)?.capture(output);
  const start = output.indexOf(pattern);
  if (start < 0) return undefined;
  return (
    output
      .slice(start + pattern.length)
      .split('\n', 1)[0]!
      .trim() || undefined
  );
}

/** The secrets that stand in the playbooks themselves, as defaults of their parameters. */
export function storedSecrets(playbooks: readonly Pick<Playbook, 'params'>[]): string[] {
  return playbooks.flatMap(({ params }) => secretValues(params, knownParams(params)));
}
