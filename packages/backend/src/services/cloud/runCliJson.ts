import { runProgram } from '../../util/processes/runProgram.ts';

const TIME_LIMIT_MS = 60_000;

/** Runs a provider's command-line tool, with its credentials in `environment`, and answers its JSON output. */
export async function runCliJson(
  program: string,
  args: readonly string[],
  environment?: Record<string, string>,
  signal?: AbortSignal,
): Promise<unknown> {
  return JSON.parse(
    await runProgram(program, args, { timeLimitMs: TIME_LIMIT_MS, secrets: environment, signal }),
  );
}
