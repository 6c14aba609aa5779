/*
 * Asks the thinking model in the background whether a run has strayed and, if so, leaves an
 * instruction in the session's self-correction state. `spawnSelfCorrectionAudit` returns at once,
 * while `audit` asks for a verdict and, only after a negative one, for the instruction. The audit
 * is tied to the run's signal and to a controller of its own, and its failures end in the log.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { z } from 'zod';
import { isStop } from '../../../util/async/abort.ts';
import {
  createSelfCorrectionAuditDecisionUserPrompt,
  createSelfCorrectionInstructionUserPrompt,
  SELF_CORRECTION_AUDIT_DECISION_SCHEMA,
  SELF_CORRECTION_INSTRUCTION_SCHEMA,
} from '../../AgentHelper/prompts/decisionPrompts.ts';
import { normalizeLogReason } from '../logReason.ts';
import type { AgentRun } from './AgentRun.ts';
import { askThinkingModel } from './sideDecisions.ts';

const log = logger('AgentService_v2', 'self_correction_guard');

/**
 * Asks beside the run whether it is still on a reasonable path. All that can come of it is one instruction for a later
 * pass of the model.
 */
export function spawnSelfCorrectionAudit(
  run: AgentRun,
  messages: readonly ChatMessage[],
  passCount: number,
): void {
  const { sessionId, runtime } = run;
  const controller = new AbortController();
  runtime.selfCorrection.addController(sessionId, controller);
  const signal = AbortSignal.any([run.signal, controller.signal]);
  audit(run, messages, signal)
    .then((instruction) => {
      // The stop may come while the last answer is on its way, so the signal is checked again
      // before anything is queued for the session.
      if (!instruction || signal.aborted) return;
      runtime.selfCorrection.setPendingInstruction(sessionId, { passCount, instruction });
      log.info(`Correction instruction queued. pass=${passCount}`);
    })
    .catch((error) => {
      // Nobody awaits this chain, so a rejection has to end here; otherwise it would surface as an
      // unhandled one.
      const isStopped = isStop(error, signal);
      log.info(isStopped ? 'Abort trigger received.' : 'Audit unavailable. skip this round.');
    })
    .finally(() => runtime.selfCorrection.removeController(sessionId, controller));
}

/** The instruction that brings the run back on its path; nothing when it needs none. */
async function audit(run: AgentRun, messages: readonly ChatMessage[], signal: AbortSignal): Promise<string> {
  // Both questions are put behind the same messages, so verdict and instruction judge the same
  // state of the run.
  const ask = <T>(question: readonly ChatMessage[], schema: z.ZodType<T>, name: string) =>
    askThinkingModel(run, [...messages, ...question], schema, name, signal);

  const auditPrompt = createSelfCorrectionAuditDecisionUserPrompt();
  const decision = await ask([auditPrompt], SELF_CORRECTION_AUDIT_DECISION_SCHEMA, 'self_correction_audit');
  if (decision.is_on_reasonable_path) return '';
  log.info(`Triggered correction. reason=${normalizeLogReason(decision.reason)}`);
  // The verdict is replayed as the model's own answer, so the second question reads as a
  // continuation: audit prompt, verdict, request for the instruction.
  const answer: ChatMessage = { type: 'ai', data: { content: JSON.stringify(decision) } };
  const { correction_instruction } = await ask(
    [auditPrompt, answer, createSelfCorrectionInstructionUserPrompt({ auditReason: decision.reason })],
    SELF_CORRECTION_INSTRUCTION_SCHEMA,
    'self_correction_instruction',
  );
  // An instruction of nothing but spaces becomes empty, which the caller treats as no correction.
  return correction_instruction.trim();
}
