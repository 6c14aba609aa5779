/*
 * Pairs questions for side models with the zod schemas of their answers. The functions only build
 * a message from fixed instructions and, for some, values of the run; they keep no state. Where a
 * prompt spells out a JSON shape, that shape is typed by hand, so its keys and words must change
 * together with the schema. The completion audit and the trajectory audit each have a second
 * question for use when the verdict is false, and the reason given by the audit is the input of
 * that second question.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { z } from 'zod';
import { findBuiltInTool } from '../catalogue/builtInToolInfo.ts';

// Side models answer small questions about a run. Each question is one human message behind the history, and each
// answer an object of the schema beside it.

const JSON_ONLY = 'Output MUST be JSON only:';

/**
 * Other spellings such as `no-wait` fail validation, and so does an answer without `reason`; an
 * empty reason passes.
 */
export const COMMAND_POLICY_DECISION_SCHEMA = z.object({
  decision: z.enum(['wait', 'nowait']),
  reason: z.string(),
});

/**
 * Everything the policy model learns about the case beyond the fixed rules.
 */
export interface CommandPolicyQuestion {
  tabTitle: string;
  /**
   * Shown beside the title because titles can be nearly alike, as with `Server` and `Server (1)`.
   */
  tabId: string;
  tabType: string;
  /**
   * Goes into the prompt as written, so a command of several lines fills several lines. It stands
   * last, where no instruction follows that could run together with it.
   */
  command: string;
}

/**
 * Asks whether a command should be waited for. What the tab shows stays out of it: its user may have typed a password there,
 * and nobody has asked for the screen.
 */
export function createCommandPolicyUserPrompt(question: CommandPolicyQuestion): ChatMessage {
  // Picking the four fields by name keeps out whatever else the passed object may carry, since
  // TypeScript accepts objects with more properties than the interface has.
  const { tabTitle, tabId, tabType, command } = question;
  // For the command `top` in tab `Server` with id 7, the last line reads `Command: top`, and the
  // line above it names the tab with its id and type.
  return humanMessage([
    '# Command Execution Policy Request',
    'You are a policy engine that decides whether the command below should run as "wait" or "nowait".',
    '## Rules:',
    '- "nowait": long-running processes, servers, interactive UIs (vim, top) or commands that might hang.',
    '- "wait": quick commands that return immediately (ls, cat, mkdir).',
    'Output ONLY JSON: {"decision":"wait"|"nowait","reason":"..."}',
    '',
    `Terminal Tab: ${tabTitle} (id=${tabId}, type=${tabType})`,
    `Command: ${command}`,
  ]);
}

/**
 * The reason matters most for `block`: the prompt asks it to say what was meant and how the C0
 * names should have been used.
 */
export const WRITE_STDIN_POLICY_DECISION_SCHEMA = z.object({
  decision: z.enum(['allow', 'block']),
  reason: z.string(),
});

/** Asks whether a key sequence spells a control character in a way that would be typed as text. */
export function createWriteStdinPolicyUserPrompt({ chars }: { chars: readonly string[] }): ChatMessage {
  return humanMessage([
    '# Write Stdin Execution Policy Request',
    'You are a specialised auditor of terminal input. Check whether the `write_stdin` call below is formatted correctly, above all its C0 control characters.',
    '',
    '## Context:',
    'The main agent is often confused: it may send literal strings such as "Ctrl+C" or "^C" when it means a C0 control character. The tool requires the C0 names as separate list items.',
    '',
    '## Correct Usage (from tool description):',
    findBuiltInTool('write_stdin').description,
    '',
    '## Current Request:',
    `Input chars: ${JSON.stringify(chars)}`,
    '',
    '## Your Task:',
    '1. Analyse the intent of the input.',
    '2. Strings such as "Ctrl+C", "^C", "\\x03" or any other informal way of writing a control character MUST be blocked.',
    '3. Correct C0 names as separate items (for example "ETX" for Ctrl+C) and normal text are allowed.',
    '4. If you block, give a clear reason: say what the agent most likely meant and how it should have used the C0 names.',
    '',
    '## Output Format:',
    'Output ONLY JSON: {"decision":"allow"|"block","reason":"..."}',
  ]);
}

/**
 * The verdict must be a real boolean; the string `"true"` is rejected.
 */
export const TASK_COMPLETION_DECISION_SCHEMA = z.object({
  is_fully_completed: z.boolean(),
  reason: z.string(),
});

/** Asks whether the agent has finished the user's task. */
export function createTaskCompletionDecisionUserPrompt(): ChatMessage {
  // Takes no arguments because the conversation in front of the message is the evidence. The rules
  // lean towards true, since otherwise an optional extra check could keep a finished run going.
  return humanMessage([
    '# Task Completion Audit',
    "You are a completion auditor for an autonomous agent. Check the conversation and decide whether the agent has finished the user's task.",
    JSON_ONLY,
    '{"is_fully_completed": true|false, "reason":"..."}',
    'Decision rules:',
    '- true when the request was answered, or the requested work was performed and its result reported.',
    '- true when the agent already gave a complete, usable answer. Do not demand verification the user never asked for.',
    '- false only when a clearly stated requirement of the user is still unmet, or the answer is factually wrong.',
    '- Optional follow-up work (extra checks, other approaches, further reading) is NEVER a reason to continue: if the user asked for X and X was delivered, the task is done.',
    '- The reason must be concrete and name what is done or what is missing.',
  ]);
}

export const TASK_CONTINUE_INSTRUCTION_SCHEMA = z.object({ continue_instruction: z.string() });

/** Asks for the instruction that sends the agent on after a failed completion audit. */
export function createTaskContinueInstructionUserPrompt({
  completionReason,
}: {
  /**
   * A reason such as `tests were not run` becomes the line `Auditor reason: tests were not run`,
   * the one part of the prompt that varies.
   */
  completionReason: string;
}): ChatMessage {
  // States the failed audit as a fact, so this belongs behind an answer with `is_fully_completed`
  // false; after true it would push a finished task on.
  return humanMessage([
    '# Continue Instruction Generator',
    'The completion auditor decided that the task is NOT fully completed.',
    '',
    `Auditor reason: ${completionReason}`,
    '',
    'Generate one direct instruction for the main agent to continue. It must be actionable and specific, and give priority to the next best attempt or tool.',
    JSON_ONLY,
    '{"continue_instruction":"..."}',
  ]);
}

/**
 * Judges the direction, not the result: a run that is far from done can still be on a reasonable
 * path.
 */
export const SELF_CORRECTION_AUDIT_DECISION_SCHEMA = z.object({
  is_on_reasonable_path: z.boolean(),
  reason: z.string(),
});

/** Asks whether the run still heads for the user's goal. */
export function createSelfCorrectionAuditDecisionUserPrompt(): ChatMessage {
  // Waste and risk count towards false here, so a run may need correction even though it could
  // still reach the goal.
  return humanMessage([
    '# Trajectory Reasonableness Audit',
    "You are a strict auditor of an autonomous agent's trajectory. Review the whole conversation and decide whether the agent is still on a reasonable path to the user's goal. Look at the quality of the approach, needless detours, repeated failed attempts, risk, and whether an urgent correction is needed now.",
    JSON_ONLY,
    '{"is_on_reasonable_path": true|false, "reason":"..."}',
    'Decision rules:',
    '- true when the direction stays coherent, safe and likely to finish the goal.',
    '- false when the plan is clearly off track, wasteful, risky or needs immediate correction.',
    '- The reason must be concrete and name the signals you observed in the trajectory.',
  ]);
}

export const SELF_CORRECTION_INSTRUCTION_SCHEMA = z.object({ correction_instruction: z.string() });

/** Asks for the instruction that brings a run back on its path. */
export function createSelfCorrectionInstructionUserPrompt({
  auditReason,
}: {
  /**
   * Should say what went wrong in concrete terms, as the prompt adds no other finding about the
   * run.
   */
  auditReason: string;
}): ChatMessage {
  // Asks for a correction without stating a verdict, so the caller must ask only when
  // `is_on_reasonable_path` was false.
  return humanMessage([
    '# Self-Correction Instruction Generation',
    'Write one concise, high-priority correction instruction that the main agent follows on its next model step. It must be actionable, specific and aimed at restoring a reasonable path at once.',
    `Audit reason: ${auditReason}`,
    JSON_ONLY,
    '{"correction_instruction":"..."}',
  ]);
}

/**
 * Sets no minimum length, so an empty summary passes validation.
 */
export const COMPACTION_SUMMARY_SCHEMA = z.object({ summary: z.string() });

/** Asks for a summary that takes the place of the older history. */
export function createCompactionSummaryUserPrompt({
  protectedRounds,
}: {
  /**
   * How many of the newest user rounds stay in the history word for word; 0 means that even the
   * current request is being summarised.
   */
  protectedRounds: number;
}): ChatMessage {
  // With 2 the model is told to leave out the most recent 2 rounds, which would otherwise appear
  // twice, in the summary and in the history. With 0 nothing newer remains to show the progress,
  // so the open request must be described precisely.
  return humanMessage([
    'Summarise the earlier conversation for long-context compaction.',
    protectedRounds > 0
      ? `Leave out the most recent ${protectedRounds} normal user rounds; they are protected and stay in the history.`
      : 'The latest request is still being worked on: say precisely what has been done for it and what is left.',
    'The summary must keep the execution continuous for the next model pass.',
    'Required structure:',
    "1. The user's goals and constraints over the summarised period.",
    '2. What the agent executed (tools, commands, files) and the major outcomes.',
    '3. The current state: done items, open items, blockers and pending next steps.',
    '4. Important artefacts with concrete paths, commands and ids where available.',
    'Output rule:',
    'Write one concise but complete paragraph-style summary in plain text, without markdown headings, bullets, JSON or code fences, and without mentioning this instruction.',
  ]);
}

/**
 * The one place that gives the questions their message shape, so a change to it reaches all of
 * them.
 */
function humanMessage(lines: readonly string[]): ChatMessage {
  // Empty strings in `lines` become blank lines, which is how the prompts set their paragraphs
  // apart.
  return { type: 'human', data: { content: lines.join('\n') } };
}
