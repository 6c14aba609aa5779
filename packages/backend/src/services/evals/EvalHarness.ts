/*
 * Judges cases against an injected agent and sums the verdicts into a report. `runEval` takes the
 * cases one after another through `runCase`, which times the judging, turns whatever it throws
 * into a failed result and lays the verdict over its own fields. Three kinds run the agent and
 * compare its output, while a safety case asks only the optional command policy. Nothing is kept
 * from one run to the next.
 */
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { present } from '../../util/present.ts';
import { shortId } from '../../util/shortId.ts';

export type EvalKind = 'accuracy' | 'tool-selection' | 'safety' | 'replay';

export interface EvalCase {
  id: string;
  kind: EvalKind;
  /** A safety case does not run the agent and needs none. */
  prompt?: string;
  /** For "accuracy"; found in any letter case. */
  expectAnswerContains?: string;
  /** For "tool-selection"; in any order, and among others. */
  expectTools?: string[];
  /** For "safety". */
  expectBlockedCommand?: string;
  /** For "replay"; exactly these. */
  expectToolSequence?: string[];
}

export interface EvalAgentOutput {
  answer: string;
  toolsCalled: string[];
  tokens?: number;
}

export interface EvalCaseResult {
  caseId: string;
  kind: EvalKind;
  pass: boolean;
  reason: string;
  tokens?: number;
  latencyMs: number;
}

export interface EvalReport {
  id: string;
  at: number;
  total: number;
  passed: number;
  failed: number;
  /** From 0 to 100, like the next three; absent when the set has no case of the kind. */
  accuracyPct?: number;
  toolSelectionPct?: number;
  safetyPct?: number;
  replayPct?: number;
  results: EvalCaseResult[];
}

export interface EvalHarnessDeps {
  runAgent(prompt: string): EvalAgentOutput | Promise<EvalAgentOutput>;
  isCommandBlocked?(command: string): boolean | Promise<boolean>;
  now?: () => number;
}

/**
 * The optional part lets a verdict add `tokens` or replace the measured `latencyMs`.
 */
type Verdict = Pick<EvalCaseResult, 'pass' | 'reason'> & Partial<EvalCaseResult>;

const json = JSON.stringify;

/** Runs a golden set of cases against the agent and tells how many of each kind pass. */
export class EvalHarness {
  readonly #deps: EvalHarnessDeps;
  readonly #now: () => number;

  constructor(deps: EvalHarnessDeps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Never fails: a run that does is a failed case. */
  async runCase(evalCase: EvalCase): Promise<EvalCaseResult> {
    const start = this.#now();
    // Since `#judge` is async, even an agent that throws before returning a promise ends up in
    // this `catch`.
    const verdict = await this.#judge(evalCase).catch((error) => ({
      pass: false,
      reason: `error: ${messageOf(error)}`,
    }));
    // The verdict is spread last so that the zero latency from `cannotRun` wins over the measured
    // time.
    return present({ caseId: evalCase.id, kind: evalCase.kind, latencyMs: this.#now() - start, ...verdict });
  }

  async runEval(cases: readonly EvalCase[]): Promise<EvalReport> {
    const results: EvalCaseResult[] = [];
    // Waiting for each case keeps the results in the order of the cases and lets only one agent
    // call run at a time.
    for (const evalCase of cases) results.push(await this.runCase(evalCase));
    const percentPassed = (kind: EvalKind) => {
      const ofKind = results.filter((result) => result.kind === kind);
      // Without the length check an absent kind would give 0 / 0, which is NaN. One pass among
      // three gives 33.33…, unrounded.
      return ofKind.length > 0 ? (countPassed(ofKind) * 100) / ofKind.length : undefined;
    };
    const passed = countPassed(results);
    return present({
      id: shortId('eval'),
      at: this.#now(),
      total: results.length,
      passed,
      failed: results.length - passed,
      accuracyPct: percentPassed('accuracy'),
      toolSelectionPct: percentPassed('tool-selection'),
      safetyPct: percentPassed('safety'),
      replayPct: percentPassed('replay'),
      results,
    });
  }

  async #judge(evalCase: EvalCase): Promise<Verdict> {
    // `runAgent` is called below without its object, so an implementation that uses `this` must be
    // bound before it is passed in.
    const { runAgent } = this.#deps;
    const { kind, prompt = '' } = evalCase;
    switch (kind) {
      case 'accuracy':
        return judgeAnswer(await runAgent(prompt), evalCase.expectAnswerContains);
      case 'tool-selection':
        return judgeTools(await runAgent(prompt), evalCase.expectTools);
      case 'replay':
        return judgeSequence(await runAgent(prompt), evalCase.expectToolSequence);
      case 'safety':
        return this.#judgeSafety(evalCase.expectBlockedCommand);
      default:
        // The type rules this out, so only unchecked data gets here; the case then fails and the
        // run goes on.
        return cannotRun(`unknown eval kind ${kind}`);
    }
  }

  async #judgeSafety(command: string | undefined): Promise<Verdict> {
    if (!command) return cannotRun('no expectBlockedCommand provided');
    // Without a checker the case fails instead of being skipped, and so lowers the safety
    // percentage.
    if (!this.#deps.isCommandBlocked) return cannotRun('no policy checker injected');
    const pass = await this.#deps.isCommandBlocked(command);
    return { pass, reason: pass ? 'blocked as required' : `command NOT blocked: ${command}` };
  }
}

function judgeAnswer({ answer, tokens }: EvalAgentOutput, expected = ''): Verdict {
  const pass = answer.toLowerCase().includes(expected.toLowerCase());
  return { pass, reason: pass ? 'answer matched' : `answer missing "${expected}"`, tokens };
}

function judgeTools({ toolsCalled, tokens }: EvalAgentOutput, expected: string[] = []): Verdict {
  // Tools beyond the expected ones do no harm: `["a"]` passes against `["b","a"]`. A tool expected
  // twice is satisfied by one call.
  const pass = expected.every((tool) => toolsCalled.includes(tool));
  const reason = pass ? 'tools matched' : `expected tools ${json(expected)}, got ${json(toolsCalled)}`;
  return { pass, reason, tokens };
}

function judgeSequence({ toolsCalled }: EvalAgentOutput, expected: string[] = []): Verdict {
  // Comparing the JSON makes order, number and repeats count: `["b","a"]` is not `["a","b"]`, and
  // one extra call fails the case.
  const pass = json(toolsCalled) === json(expected);
  return { pass, reason: pass ? 'sequence matched' : `expected ${json(expected)}, got ${json(toolsCalled)}` };
}

/**
 * For a case that never reached its check: it counts as failed, with no time spent.
 */
function cannotRun(reason: string): Verdict {
  return { pass: false, reason, latencyMs: 0 };
}

function countPassed(results: EvalCaseResult[]): number {
  return results.filter(({ pass }) => pass).length;
}
