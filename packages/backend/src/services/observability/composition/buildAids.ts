/*
 * Creates the checking, evaluation, policy and review services and returns them as one object,
 * together with some plain functions that callers use beside them. A host can replace the agent
 * run, the review model, the reviewer's id and the review mode; the other collaborators are fixed
 * here. Loading the policy is the one piece of work that is started explicitly during the build.
 */
import { AperfService, aperfSummaryToMetricPoint } from '../../aperf/AperfService.ts';
import { BehaviorLedger } from '../../behavior/BehaviorLedger.ts';
import { daguExecutionPlan, parseDaguWorkflow, parseDaguYaml } from '../../dagu/daguWorkflow.ts';
import { EvalHarness } from '../../evals/EvalHarness.ts';
import { AgtPolicyEngine } from '../../governance/AgtPolicyEngine.ts';
import { loadPolicy } from '../../governance/loadPolicy.ts';
import {
  createSkippedReviewResult,
  type ReviewModelAnswer,
  ReviewService,
  shouldSkipReview,
} from '../../review/ReviewService.ts';
import { DriftDetector } from '../../sre/DriftDetector.ts';
import { SyntheticChecks } from '../../sre/SyntheticChecks.ts';
import type { Surroundings } from './Surroundings.ts';

/** The services that no host drives. Where one needs a model or a machine, it has a collaborator that answers nothing. */
export function buildAids({
  guarded,
  runAgentForEval = () => ({ answer: '', toolsCalled: [] }),
  runReviewModel = approveUnseen,
  reviewerId = 'review-model',
  reviewMode = 'strict',
}: Surroundings) {
  const policyEngine = new AgtPolicyEngine({
    loadPolicy,
    agentIdentity: `tovrel-agent-v${process.env.KORBACKEND_VERSION ?? '2.7.7'}`,
    sponsoringPrincipal: process.env.USER ?? 'unknown',
  });
  // guarded only returns a function, so the second call is what starts the load. Nothing waits for
  // it: a load that is asynchronous may still be running when the engine is handed out, and a
  // failure ends up in the log.
  guarded('policy load', () => policyEngine.load())();
  return {
    syntheticChecks: new SyntheticChecks(),
    driftDetector: new DriftDetector({ render: () => '', getActual: () => '' }),
    evalHarness: new EvalHarness({ runAgent: runAgentForEval, isCommandBlocked: () => false }),
    behaviorLedger: new BehaviorLedger(),
    dagu: { parseDaguYaml, parseDaguWorkflow, daguExecutionPlan },
    aperf: { service: new AperfService({ execSsh: () => '' }), toMetricPoint: aperfSummaryToMetricPoint },
    governance: { policyEngine },
    review: {
      service: new ReviewService({ runReviewModel, reviewerId, reviewMode }),
      shouldSkipReview,
      createSkippedReviewResult,
    },
  };
}

/**
 * Used when the host gives no review model. It takes no request and gives the same approval each
 * time, so only the reasoning text tells its answer from that of a model.
 */
function approveUnseen(): ReviewModelAnswer {
  return { verdict: 'approved', issues: [], reasoning: 'no review model configured', confidence: 1 };
}
