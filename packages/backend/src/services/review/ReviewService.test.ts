import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReviewMode } from '@tovrel/shared/settings/settings.ts';
import {
  createSkippedReviewResult,
  type ReviewAction,
  ReviewService,
  shouldSkipReview,
} from './ReviewService.ts';

test('the mode decides whether the model is asked and whether its escalation stands', async () => {
  const restart = { type: 'restart', target: 'prod-db' };
  const cases: [ReviewMode | undefined, ReviewAction, verdict: string, skipped: boolean][] = [
    [undefined, { type: 'get_logs' }, 'escalate', false],
    ['advisory', restart, 'needs_revision', false],
    ['auto-approve', restart, 'escalate', false],
    ['auto-approve', { ...restart, type: 'GET pods' }, 'approved', true],
    ['auto-approve', { ...restart, target: 'Staging-1' }, 'approved', true],
  ];
  for (const [reviewMode, action, ...expected] of cases) {
    const service = new ReviewService({ reviewMode, runReviewModel: () => ({ verdict: 'escalate' }) });
    const { verdict, skipped, confidence } = await service.review(action);
    assert.deepEqual([verdict, skipped, confidence], [...expected, skipped ? 1 : 0.5]);
  }
});

test('the model sees the action, and its confidence of 0 is kept', async () => {
  const service = new ReviewService({
    runReviewModel: async (reasoning) => ({ verdict: 'approved', confidence: 0, reasoning }),
  });
  const { confidence, reasoning } = await service.review({ type: 'restart' });
  assert.equal(confidence, 0);
  assert.match(
    reasoning,
    /\n\nAction type: restart\nTarget: unknown\nCommand: none\nUser request: unknown\n\n/,
  );
  assert.deepEqual([undefined, ' ', 'm'].map(shouldSkipReview), [true, true, false]);
  assert.equal(createSkippedReviewResult().skipped, true);
});
