/*
 * Lets the assistant list, show, create, change and delete playbooks, and guards the writes. Given
 * steps are normalized and checked first, then the commands and scope of the resulting playbook go
 * to `refusalOf`, and the catalogue is written only after that. An update has further gates: it
 * must not lose stored step details, and the operator is asked when its reach calls for it or when
 * the approval requirement would be lifted. Refusals come back as text, while faults are thrown
 * and turned into text by the handler.
 */
import {
  FAILURE_POLICIES,
  MATCH_MODES,
  type Playbook,
  type PlaybookStep,
} from '@tovrel/shared/automation/automation.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { isAbortError } from '../../../../util/async/abort.ts';
import { present } from '../../../../util/present.ts';
import { findPatternFault } from '../../../../util/text/userPatterns.ts';
import { nameKey } from '../../../automation/catalogue/names.ts';
import {
  type NewPlaybookStep,
  normalizePlaybookSteps,
} from '../../../automation/catalogue/normalizePlaybookSteps.ts';
import { listPlaybookCommands } from '../../../automation/playbooks/playbookContents.ts';
import { describeReach, listReached } from '../connections/changeConnections.ts';
import {
  askOperator,
  type CatalogueCall,
  catalogueTool,
  changesWhatRuns,
  listing,
  parenthesized,
  quoteRecord,
  settingsFromContext,
} from './toolFrame.ts';

const TOOL_NAME = 'manage_playbook';

const text = (description: string) => z.string().optional().describe(description);
const texts = (description: string) => z.array(z.string()).optional().describe(description);

/**
 * Besides validating input, the member names of this schema tell `findLoss` what the tool can
 * write. Adding a member here therefore also lets updates replace stored steps that carry it.
 */
export const stepSchema = z.object({
  id: text('Optional stable step id (assigned when omitted).'),
  name: text('Display name, e.g. "collect show run".'),
  kind: z.enum(['command', 'script', 'wait']),
  command: text('Inline command (kind=command).'),
  scriptId: text('Saved script id (kind=script; see manage_script).'),
  waitSeconds: z.number().positive().optional().describe('Pause length in seconds (kind=wait).'),
  onError: z
    .enum(FAILURE_POLICIES)
    .optional()
    .describe('Per-step failure policy (overrides the playbook default).'),
  validate: z
    .object({
      command: text('Inline check command (mutually exclusive with scriptId).'),
      scriptId: text('Saved script used as the check.'),
      expect: z.string().describe('Pattern the check output must contain/match.'),
      expectMode: z.enum(MATCH_MODES).optional().describe('Pattern interpretation (default substring).'),
    })
    .optional()
    .describe(
      'Post-step validation: check runs after the step; a mismatch fails the step and triggers rollback.',
    ),
  rollback: z
    .object({
      kind: z.enum(['command', 'script']),
      command: text('Inline undo command (kind=command).'),
      scriptId: text('Saved undo script id (kind=script).'),
    })
    .optional()
    .describe(
      'Undo action, executed (reverse step order) when this step itself, its validation or a later step fails. It must therefore be safe when this step has changed nothing: for "mkdir app" that is "rmdir app" and not "rm -r app", which would remove an app that was there before.',
    ),
});

export const managePlaybookSchema = z.object({
  action: z.enum(['create', 'update', 'delete', 'list', 'get']),
  id: text('Playbook id (update/delete/get).'),
  name: text('Playbook name (create/update; also usable as lookup in get).'),
  description: z.string().optional(),
  steps: z.array(stepSchema).optional().describe('Ordered steps (create/update). At least one required.'),
  groupId: text('Target scope: run against connections in this group.'),
  tags: texts('Target scope: run against connections with any of these tags.'),
  targets: texts('Target scope: explicit saved-connection names.'),
  onError: z.enum(FAILURE_POLICIES).optional().describe('Default failure policy for steps (default stop).'),
  requireApproval: z
    .boolean()
    .optional()
    .describe('MOP mode: only runnable via an approved change record (manage_change plan → approve → run).'),
});

type Args = z.output<typeof managePlaybookSchema>;
type Fields = Omit<Args, 'action' | 'id'>;

export const managePlaybook = catalogueTool<Args>(TOOL_NAME, ({ action, id, ...fields }, call) => {
  const { catalogue } = call;
  // Turns a rejected create or update into an answer that the model can act on. An abort is thrown
  // again, because a cancelled call must end and not look like a failed playbook change.
  const refused = (error: unknown) => {
    if (isAbortError(error)) throw error;
    return `Could not ${action} playbook: ${messageOf(error)}`;
  };
  switch (action) {
    case 'list': {
      const lines = catalogue.listPlaybooks().map(summarize);
      return listing('Playbooks', lines, 'No playbooks. Create one with manage_playbook action=create.');
    }
    case 'get': {
      // The id wins when both are given; an empty id falls back to the name.
      const key = id || fields.name;
      if (!key) return 'get requires id or name.';
      const playbook = catalogue.getPlaybook(key);
      return playbook ? describe(playbook) : `No playbook "${key}".`;
    }
    case 'create':
      // `create` and `update` are async, so even a fault thrown early by `checkSteps` arrives as a
      // rejection and reaches `refused`.
      return create(fields, call).catch(refused);
    case 'update':
      return id ? update(id, fields, call).catch(refused) : 'update requires id.';
    case 'delete':
      if (!id) return 'delete requires id.';
      return `${catalogue.deletePlaybook(id) ? 'Deleted' : 'No'} playbook ${id}.`;
  }
});

async function create(fields: Fields, { catalogue, refusalOf }: CatalogueCall): Promise<string> {
  if (!fields.name || !fields.steps?.length) return 'create requires name + at least one step.';
  // The draft has the form of a whole playbook, so its commands and scope can be judged before
  // anything is stored. The result message uses the id that the catalogue returns.
  const draft = { ...fields, id: '', name: fields.name, steps: checkSteps(fields.steps) };
  const refusal = await refusalOf(listPlaybookCommands(draft, catalogue), [draft]);
  if (refusal) return refusal;
  const { name, id, steps, requireApproval } = catalogue.createPlaybook(draft);
  const next = requireApproval
    ? 'MOP mode: run it via manage_change (plan → approve → run).'
    : 'Run it with run_playbook.';
  return `Created playbook "${name}" (id=${id}, ${steps.length} step(s)). ${next}`;
}

async function update(id: string, fields: Fields, call: CatalogueCall): Promise<string> {
  const { catalogue, refusalOf } = call;
  // An id that matches no playbook leaves `stored` undefined. The comparisons below then have
  // nothing to work on, and `updatePlaybook` determines the outcome.
  const stored = catalogue.listPlaybooks().find((playbook) => playbook.id === id);
  // Members that the call left out must not remain as undefined, since spreading them over the
  // stored playbook below would blank its values.
  const given = present({ ...fields, steps: fields.steps && checkSteps(fields.steps) });
  // Runs only when new steps are given; an update of the name or scope alone keeps the stored
  // steps and cannot lose any of them.
  const loss = given.steps && stored && findLoss(stored.steps, given.steps);
  if (loss) throw new Error(loss);
  // A new name alone can matter too: a task that refers to "nightly" would start running this
  // playbook once it takes that name.
  const isJudged = changesWhatRuns(given) || isSoughtAs(given.name, catalogue);
  // The merged playbook is judged, not the given fields, because old steps on a new scope, or new
  // steps on the old scope, are what would really run.
  const changed = stored && isJudged && { ...stored, ...given };
  const refusal = changed && (await refusalOf(listPlaybookCommands(changed, catalogue), [changed]));
  if (refusal) return refusal;
  const { connections } = settingsFromContext(call.context);
  // Compares the connections reached before and after the change. A text here becomes the question
  // to the operator; without one, no question is asked.
  const reach =
    changed && describeReach(stored, listReached(stored, connections), listReached(changed, connections));
  if (reach && !(await askOperator(reach, changed, TOOL_NAME, call)))
    return `Nothing was changed. User rejected: ${reach}`;
  // Only an explicit false lifts the gate; leaving the field out keeps it. This question is
  // separate from the one about reach, so one update may ask both, and a no to either returns
  // before the write.
  if (stored?.requireApproval && given.requireApproval === false) {
    // The model would lift the very gate that stands before it.
    const question = `Let playbook "${stored.name}" run without an approved change`;
    if (!(await askOperator(question, stored, TOOL_NAME, call)))
      return `The operator did not allow playbook "${stored.name}" to run without an approved change; nothing was changed.`;
  }
  // The id comes last in the spread, so the playbook that was checked is also the one that is
  // written.
  const { name, steps } = catalogue.updatePlaybook({ ...given, id });
  return `Updated playbook "${name}" (${steps.length} step(s)).`;
}

/**
 * Given steps take the place of all stored ones, of which the model has seen no more than "get" shows. Without its
 * condition a step would run where it must not.
 */
function findLoss(stored: readonly PlaybookStep[], given: readonly PlaybookStep[]): string | undefined {
  for (const [index, step] of stored.entries()) {
    const label = `Step ${index + 1} as it is stored`;
    // A stored step with a `playbookId`, for instance, is caught here, as the schema has no such
    // member. The update is refused whatever the new steps contain, because they could not express
    // it.
    const hidden = Object.keys(present(step)).filter((member) => !(member in stepSchema.shape));
    if (hidden.length > 0)
      return `${label} has ${hidden.join(', ')}, which this tool cannot write. The user can change it in the connection manager.`;
    // "get" shows just the first line of a command. If "cd /srv\nmake" is stored and a given step
    // is "cd /srv", the model has copied the shortened form, and the update is refused with "a
    // command of 2 lines". One-line commands leave `others` empty and pass.
    const [firstLine, ...others] = step.command?.split('\n') ?? [];
    if (others.length > 0 && given.some(({ command }) => command === firstLine))
      return `${label} has a command of ${others.length + 1} lines, of which the new steps hold only the first.`;
  }
  return undefined;
}

/** Tasks, triggers and steps may name a playbook, so taking such a name puts a playbook under their control. */
function isSoughtAs(name: string | undefined, catalogue: CatalogueCall['catalogue']): boolean {
  const { scheduledTasks, triggers = [], playbooks } = catalogue.block();
  // Entries without a `playbookId` are skipped first; otherwise their key could equal that of a
  // name left out of the update. Both sides go through `nameKey`, so names are compared in the
  // same form.
  return [...scheduledTasks, ...triggers, ...playbooks.flatMap(({ steps }) => steps)].some(
    ({ playbookId }) => playbookId && nameKey(playbookId) === nameKey(name),
  );
}

/** Before the operator is asked about their commands. A check with a broken pattern would undo every run. */
function checkSteps(given: NewPlaybookStep[]): PlaybookStep[] {
  const steps = normalizePlaybookSteps(given);
  for (const [index, { validate }] of steps.entries()) {
    // Only regex patterns can be malformed in this way, so the other match modes skip the test.
    // The first fault stops the loop and names its step, counted from 1.
    const fault = validate?.expectMode === 'regex' && findPatternFault(validate.expect);
    if (fault) throw new Error(`Step ${index + 1}: validation expect: ${fault}`);
  }
  return steps;
}

function summarize({ name, id, steps, lastRunAt, lastRunOk }: Playbook): string {
  // Three states: without `lastRunOk` the outcome stays blank instead of being reported as a
  // failure.
  const result = lastRunOk === undefined ? '' : lastRunOk ? 'OK' : 'FAILED';
  return `- ${name} (id=${id}, ${steps.length} step(s), ${lastRunAt ? `last run ${lastRunAt} ${result}` : 'never run'})`;
}

function describe(playbook: Playbook): string {
  const { name, id, onError, requireApproval, steps, lastFailure } = playbook;
  return [
    `Playbook "${name}" (id=${id})`,
    `Scope: ${describeScope(playbook)}`,
    `Default onError: ${onError || 'stop'}`,
    ...(requireApproval ? ['MOP mode: requires an approved change record (manage_change) to run'] : []),
    'Steps:',
    ...steps.map(describeStep),
    ...(lastFailure ? [`Latest failure, at ${lastFailure.at}: ${quoteRecord(lastFailure.reason)}`] : []),
  ].join('\n');
}

/** A scope is the union of its fields, so none that is set may go unsaid. */
function describeScope({ groupId, targets, tags }: Playbook): string {
  // Unset fields and empty arrays both end up falsy and are dropped. Group "g1" with tags a and b
  // gives "group=g1 + tags=a,b"; with nothing set the result is "local shell".
  const fields = Object.entries({ group: groupId, targets: targets?.join(','), tags: tags?.join(',') });
  return fields.flatMap(([field, value]) => (value ? `${field}=${value}` : [])).join(' + ') || 'local shell';
}

function describeStep(step: PlaybookStep, index: number): string {
  const { kind, name, onError, validate, rollback } = step;
  const flags = parenthesized(
    onError && `onError=${onError}`,
    validate && `validate:${validate.expectMode || 'substring'} "${validate.expect}"`,
    rollback && 'rollback defined',
  );
  return `  ${index + 1}. [${kind}] ${name ? `${name} — ` : ''}${describeWork(step)}${flags}`;
}

function describeWork({ kind, waitSeconds, scriptId, command = '' }: PlaybookStep): string {
  if (kind === 'wait') return `wait ${waitSeconds}s`;
  // Keeps each step on one line of the listing. `findLoss` relies on this cut being at the first
  // line break, so the two must change together. Splitting yields at least one element, even for
  // an empty text, which is why the assertion holds.
  return kind === 'script' ? `script ${scriptId}` : command.split('\n', 1)[0]!;
}
