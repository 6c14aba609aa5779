import type { ReviewMode } from '@tovrel/shared/settings/settings.ts';

const LOW_RISK_TYPE = /read|status|list|show|get|describe|check/i;
const LOW_RISK_TARGET = /dev|staging|test/i;

export type ReviewVerdict = 'approved' | 'needs_revision' | 'escalate';

export interface ReviewAction {
  type: string;
  target?: string;
  command?: string;
  userRequest?: string;
}

export interface ReviewModelAnswer {
  verdict: ReviewVerdict;
  issues?: unknown[];
  confidence?: number;
  reasoning?: string;
}

export interface ReviewResult extends Required<ReviewModelAnswer> {
  reviewerId: string;
  /** No model was asked. */
  skipped: boolean;
}

export interface ReviewServiceOptions {
  runReviewModel(prompt: string): ReviewModelAnswer | Promise<ReviewModelAnswer>;
  reviewerId?: string;
  reviewMode?: ReviewMode;
}

/** Has a second model check an action that the agent proposes. */
export class ReviewService {
  readonly #options: ReviewServiceOptions;

  constructor(options: ReviewServiceOptions) {
    this.#options = options;
  }

  async review(action: ReviewAction): Promise<ReviewResult> {
    const { runReviewModel, reviewerId = 'review-model', reviewMode = 'strict' } = this.#options;
    if (reviewMode === 'auto-approve' && this.isLowRisk(action)) {
      return approvedUnasked('auto-approved (low-risk action)', reviewerId);
    }
    const { verdict, issues, confidence, reasoning } = await runReviewModel(this.buildReviewPrompt(action));
    return {
      verdict: reviewMode === 'advisory' && verdict === 'escalate' ? 'needs_revision' : verdict,
      issues: issues ?? [],
      confidence: confidence ?? 0.5,
      reasoning: reasoning ?? '',
      reviewerId,
      skipped: false,
    };
  }

  /** Goes by parts of words, so "forget" and "device" count as well. */
  isLowRisk({ type, target = '' }: ReviewAction): boolean {
    return LOW_RISK_TYPE.test(type) || LOW_RISK_TARGET.test(target);
  }

  buildReviewPrompt({
    type,
    target = 'unknown',
    command = 'none',
    userRequest = 'unknown',
  }: ReviewAction): string {
    return `You are a review model. Independently verify the following action for correctness, completeness, safety, compliance, and accuracy.

Action type: ${type}
Target: ${target}
Command: ${command}
User request: ${userRequest}

Evaluate the action on 5 dimensions:
1. Correctness: Is this the right action for the user's intent?
2. Completeness: Does this action fully address the user's request?
3. Safety: Is this action safe (not destructive, not harmful)?
4. Compliance: Does this action comply with policy?
5. Accuracy: Is the information in this action accurate?

Return your verdict: approved, needs_revision, or escalate, with issues and reasoning.`;
  }
}

export function shouldSkipReview(reviewModelId?: string): boolean {
  return !reviewModelId?.trim();
}

export function createSkippedReviewResult(): ReviewResult {
  return approvedUnasked('review skipped (no reviewModelId specified)', 'none');
}

function approvedUnasked(reasoning: string, reviewerId: string): ReviewResult {
  return { verdict: 'approved', issues: [], confidence: 1, reasoning, reviewerId, skipped: true };
}
