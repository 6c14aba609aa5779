/*
 * Holds the values that commands on one target may refer to, and remembers which of them were
 * captured. Parameters are inserted unchanged, whereas a captured value is quoted for the shell
 * and for the text around its place, or refused.
 */
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import type { ShellKind } from '../targets/shellKind.ts';
import { quoteCaptured } from './quoteCaptured.ts';
import { buildEnvPrefix, substituteVars, type Variables } from './variables.ts';

/** The variables of a run on one target. Parameters go into commands as written, captured values as data. */
export class TargetVariables {
  readonly #captured = new Set<string>();
  readonly #shell: ShellKind;
  #values: Variables;

  constructor(params: Variables, shell: ShellKind) {
    this.#values = params;
    this.#shell = shell;
  }

  get values(): Variables {
    return this.#values;
  }

  capture(name: string, value: string): void {
    // A new object is made because the first one belongs to the run and is handed to its other
    // targets as well.
    this.#values = { ...this.#values, [name]: value };
    this.#captured.add(name);
  }

  /** Fails when a captured value cannot be made harmless in its place. */
  fill(command: string): string {
    return substituteVars(command, this.#values, (name, value, before, after) =>
      this.#captured.has(name) ? this.#quote(name, value, before, after) : value,
    );
  }

  envPrefix(env: Variables = {}): string {
    return buildEnvPrefix(env, this.#values, (value) => {
      // The value is already substituted here, so a captured part is recognized by its text. Such
      // a value is then quoted as standing behind an opening single quote.
      const holdsCaptured = [...this.#captured].find((name) => value.includes(this.#values[name]!));
      return holdsCaptured === undefined
        ? quotePosixWord(value)
        : `'${this.#quote(holdsCaptured, value, "'")}'`;
    });
  }

  #quote(name: string, value: string, before: string, after?: string): string {
    const quoted = quoteCaptured(value, before, this.#shell, after);
    if (quoted !== undefined) return quoted;
    throw new Error(`the captured value of "${name}" cannot be inserted safely at its place in the command`);
  }
}
