/*
 * Lets the model write down what it has learned: experiments and goals tied to a session, and
 * facts about machines. All three tools go through the one compounding store, whose write methods
 * report success as a truthy result. A failed write is therefore turned into the shared NOT_STORED
 * answer and never reported as done. Listing needs no such check and falls back to a fixed
 * sentence when there is nothing to show.
 */
import { z } from 'zod';
import { shortId } from '../../../../util/shortId.ts';
import { connectionIdentity } from '../../../learning/connectionIdentity.ts';
import { GOAL_STATUSES } from '../../../learning/learnedRecords.ts';
import { describeMachine } from '../../../learning/renderPromptBlock.ts';
import { linesOr } from '../toolAnswers.ts';
import { serviceTool } from './serviceTool.ts';

/**
 * Shared by the three tools so that a failed write reads the same everywhere; the tests match on
 * its first words.
 */
const NOT_STORED = 'Nothing was stored: the compounding store could not be written.';

export const opsExperimentSchema = z.object({
  hypothesis: z
    .string()
    .min(1)
    .describe('What you think is true, e.g. "SMB IPC$ is blocked (NetUseAdd error 64)".'),
  probe: z.string().min(1).describe('One cheap command that would confirm or reject the hypothesis.'),
  tag: z
    .enum(['ad-join', 'ad-promo', 'smb', 'aws-sg', 'disk', 'windows-feature', 'psrp', 'dns', 'other'])
    .describe(
      'Probe family. Gated mutations need a matching tag in this session (Add-Computer needs "ad-join").',
    ),
  expect: z.string().optional().describe('Substring that the probe output must contain to count as ok.'),
  tabIdOrName: z
    .string()
    .optional()
    .describe('Tab to run the probe on; without it the experiment is recorded as a plan only.'),
});

/**
 * Records the hypothesis and the probe but runs nothing. The answer tells the model to run the
 * probe itself, on the named tab if one was given.
 */
export const opsExperiment = serviceTool(
  'ops_experiment',
  'compoundingStore',
  opsExperimentSchema,
  (store, { hypothesis, probe, tag, expect, tabIdOrName }, { sessionId }) => {
    // The write comes first, so the model gets no instructions for an experiment that was not
    // recorded.
    if (!store.recordProbe(sessionId, tag, hypothesis, probe, false)) return NOT_STORED;
    return [
      `Recorded experiment tag=${tag}`,
      `hypothesis: ${hypothesis}`,
      `probe: ${probe}`,
      ...(expect ? [`expect: ${expect}`] : []),
      tabIdOrName
        ? `Run the probe on tab "${tabIdOrName}" with exec_command, then treat a match of expect as confirmation. Do not retry the original mutation until the probe has been run.`
        : `Run the probe next. Gated mutations that require tag "${tag}" are now allowed in this session only AFTER you actually run the probe command.`,
    ].join('\n');
  },
);

export const manageGoalSchema = z.object({
  action: z
    .enum(['upsert', 'list', 'done', 'abandon'])
    .describe("Upsert a goal, list the session's goals, mark one done, or abandon it."),
  id: z.string().optional().describe('Goal id (upsert, done, abandon); generated when omitted on upsert.'),
  text: z.string().optional().describe('Goal text (upsert).'),
  status: z.enum(GOAL_STATUSES).optional(),
  blockedBy: z.string().optional(),
  nextProbe: z.string().optional(),
});

export const manageGoal = serviceTool(
  'manage_goal',
  'compoundingStore',
  manageGoalSchema,
  (store, args, { sessionId }) => {
    // The default status matters for upsert alone; done and abandon set their own status below.
    const { action, text, status = 'open', blockedBy, nextProbe } = args;
    if (action === 'list') {
      return linesOr(
        store.listGoals(sessionId),
        'No goals in this session.',
        (goal) =>
          `- ${goal.id} [${goal.status}] ${goal.text}${goal.blockedBy ? ` blocked_by=${goal.blockedBy}` : ''}`,
      );
    }
    // An empty id is treated like a missing one, hence || and not ??.
    const id = args.id || shortId('goal');
    if (action === 'upsert') {
      if (!text) return 'upsert requires text';
      // This passes the full set of fields, so an upsert that leaves out status puts the goal at
      // "open".
      const isStored = store.upsertGoal({ id, sessionId, text, status, blockedBy, nextProbe });
      return isStored ? `Goal ${id} [${status}] ${text}` : NOT_STORED;
    }
    // Closing a goal is an upsert too, so it has to supply a text. The stored text wins, and it is
    // looked up by id without a session: goal "g" with text "Join" stays "Join" when another
    // session abandons it. The blocker and next probe are not passed on, and a goal that was
    // blocked by "DNS" is then listed without blocked_by.
    const isStored = store.upsertGoal({
      id,
      sessionId,
      text: store.goalText(id) || text || id,
      status: action === 'done' ? 'done' : 'abandoned',
    });
    return isStored ? `Goal ${id} marked ${action}.` : NOT_STORED;
  },
);

export const estateFactsSchema = z.object({
  action: z
    .enum(['upsert', 'list'])
    .describe('Upsert a fact for a connection identity, or list the estate snapshot.'),
  name: z.string().optional().describe('Saved connection name, the preferred identity.'),
  host: z.string().optional(),
  role: z.string().optional().describe('dc | member | workgroup | other'),
  domain: z.string().optional(),
  transport: z.string().optional(),
  auth: z.string().optional(),
  facts: z.record(z.string(), z.unknown()).optional().describe('Further facts.'),
});

export const estateFacts = serviceTool(
  'estate_facts',
  'compoundingStore',
  estateFactsSchema,
  (store, args) => {
    if (args.action === 'list') {
      return linesOr(
        store.listEstateFacts(),
        'No estate facts recorded yet. Upsert after collect_facts / AD probes.',
        describeMachine,
      );
    }
    // The identity is worked out from the same arguments and is spread last, so that it decides
    // which record the fact belongs to.
    const identity = connectionIdentity(args);
    // The remaining arguments go to the store unchanged, including fields that are undefined.
    return store.upsertEstateFact({ ...args, identity })
      ? `Upserted estate fact identity=${identity}`
      : NOT_STORED;
  },
);
