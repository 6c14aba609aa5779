import type { MatchMode, PlaybookStep } from '@tovrel/shared/automation/automation.ts';
import { unquote } from '@tovrel/shared/automation/templates/expressions.ts';
import { compileUserPattern } from '../../../util/text/userPatterns.ts';
import { lookUp, type Variables } from './variables.ts';

export type WhenEvaluation =
  { mode: 'expression'; result: boolean } | { mode: 'command'; result: false; command: string };

/** Decides a comparison of a variable; any other condition is a command, which the target has to run. */
export function evaluateWhen(when: string, values: Variables): WhenEvaluation {
  const comparison = /^\{\{\s*([\w.]+)\s*\}\}\s*([=!])=(.+)$/.exec(when.trim());
  if (!comparison) return { mode: 'command', result: false, command: when };
  const isEqual = (lookUp(values, comparison[1]!) ?? '') === unquote(comparison[3]!.trim());
  return { mode: 'expression', result: isEqual === (comparison[2] === '=') };
}

/** A pattern that is no regular expression is sought as it stands. */
export function matchExpectation(output: string, expect: string, mode?: MatchMode): boolean {
  const pattern = mode === 'regex' ? compileUserPattern(expect) : undefined;
  return pattern ? pattern.test(output) : output.includes(expect);
}

/** Whether the step's work is done already. A check that fails or never answers does not say so. */
export async function checkDesiredState(
  { desiredState }: Pick<PlaybookStep, 'desiredState'>,
  runCheck: (command: string) => Promise<{ stdout: string; exitCode?: number }>,
): Promise<boolean> {
  const command = desiredState?.command.trim();
  // Any output holds the empty text, so the step would never run.
  if (!desiredState?.expect || !command) return false;
  try {
    const { stdout, exitCode = 0 } = await runCheck(command);
    return exitCode >= 0 && matchExpectation(stdout, desiredState.expect, desiredState.expectMode);
  } catch {
    return false;
  }
}
