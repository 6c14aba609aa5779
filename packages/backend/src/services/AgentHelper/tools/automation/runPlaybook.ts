import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { parse } from 'unbash';
import { z } from 'zod';
import { findNodes } from '../../../../command-lines/findNodes.ts';
import { findRuns } from '../../../../command-lines/findRuns.ts';
import { readLine } from '../../../../command-lines/readLine.ts';
import { pinCatalogue } from '../../../automation/catalogue/RunCatalogue.ts';
import {
  buildPlaybookDryRunPlan,
  type PlaybookDryRunPlan,
  type PlaybookDryRunStep,
} from '../../../automation/playbooks/buildPlaybookDryRunPlan.ts';
import type { PlaybookRunnerDeps } from '../../../automation/playbooks/PlaybookRun.ts';
import { listPlaybookCommands } from '../../../automation/playbooks/playbookContents.ts';
import { runAndLog } from '../../../automation/playbooks/runAndLog.ts';
import type { PlaybookRunRecord, PlaybookStepOutcome } from '../../../automation/playbooks/runRecords.ts';
import { secretValues } from '../../../automation/playbooks/variables.ts';
import { addressOf } from '../../../automation/targets/resolveTargets.ts';
import { hideParamValues } from '../../../redaction/automationArguments.ts';
import { createSecretMasker } from '../../../redaction/secretValues.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { describeSuccess, describeTargets } from './runReport.ts';
import {
  type CatalogueCall,
  catalogueTool,
  parenthesized,
  settingsFromContext,
  showLastingWork,
} from './toolFrame.ts';

export const runPlaybookSchema = z.object({
  id: z.string().optional().describe('Playbook id to run.'),
  name: z.string().optional().describe('Playbook name to run (when id is not given).'),
  paramValues: z
    .record(z.string(), z.string())
    .optional()
    .describe("Run-time values for the playbook's declared params (Advanced Automation)."),
  dryRun: z
    .boolean()
    .optional()
    .describe(
      'Resolve targets + commands and return the plan WITHOUT executing anything. Use before a MOP change to preview what will happen.',
    ),
});

type Args = z.output<typeof runPlaybookSchema>;

/** What may end a text for a database, an interpreter or PowerShell where it does not for a Unix shell. */
const ENDS_TEXT = /["'`\\]|\$\(/;

/** A stop of the agent does not stop the playbook: half a run, with nothing undone, would be worse than a whole one. */
export const runPlaybook = catalogueTool<Args>(
  'run_playbook',
  async ({ id, name, paramValues, dryRun }, call) => {
    const key = id || name;
    if (!key) return 'run_playbook requires id or name.';
    const playbook = call.catalogue.getPlaybook(key);
    if (!playbook) return `No playbook "${key}". Use manage_playbook action=list to see valid playbooks.`;
    if (playbook.requireApproval) {
      return `Playbook "${playbook.name}" is in MOP mode (requireApproval). Run it through a change record: manage_change action=plan name="${playbook.name}" → approve → run.`;
    }
    const deps = { ...runnerDeps(call), paramValues };
    if (dryRun) return describePlan(buildPlaybookDryRunPlan(deps, playbook));

    const listCommands = (values: Args['paramValues']) =>
      listPlaybookCommands(playbook, deps.automationManager, values);
    const commands = listCommands(paramValues);
    const hidden = listCommands(hideParamValues(paramValues ?? {}, playbook));
    const given = secretValues(playbook.params, paramValues ?? {});
    const hide = createSecretMasker(given);
    // What a shell or a program takes for more than a text may be a command, which the user has to see. So may what is hidden
    // elsewhere in the lines because a secret says the same.
    const areTexts =
      !given.some((value) => ENDS_TEXT.test(value)) &&
      hidden.every((line) => hide(line) === line) &&
      describeBuild(commands) === describeBuild(hidden);
    const secrets = areTexts ? given : [];
    const refusal = await call.refusalOf(commands, [playbook], secrets);
    if (refusal) return hide(refusal);
    showLastingWork(`Playbook: ${playbook.name}`, call);
    return runAndLog(deps, playbook).then(
      describeRun,
      (error) => `Playbook "${playbook.name}" could not run: ${messageOf(error)}`,
    );
  },
  { shownArgs: withoutSecrets },
);

/** Of what the lines consist, and those in them that come to a shell, whatever their texts say. */
function describeBuild(lines: readonly string[]): string {
  const runs = lines.flatMap((line) => findRuns(readLine(line, undefined).commands, undefined));
  const all = [...lines, ...runs.flatMap(({ statements }) => statements)];
  const types = all.flatMap((line) => findNodes(parse(line)).map(({ type }) => type));
  return types.filter((type) => !/Quoted$|^Literal$/.test(type)).join();
}

/** What a run that a tool starts works with: the catalogue and the saved connections as they stand now. */
export function runnerDeps({ catalogue, context }: CatalogueCall): PlaybookRunnerDeps {
  const { terminalService, runsInFlight } = context;
  const getSettings = () => settingsFromContext(context);
  return { terminalService, runsInFlight, automationManager: pinCatalogue(catalogue), getSettings };
}

function withoutSecrets(args: Args, { automationManager }: ToolExecutionContext): Args {
  if (!args.paramValues) return args;
  const playbook = automationManager?.getPlaybook(args.id || args.name || '');
  return { ...args, paramValues: hideParamValues(args.paramValues, playbook) };
}

function describePlan({ playbookName, targets, steps, notes }: PlaybookDryRunPlan): string {
  return [
    `Dry-run plan for "${playbookName}" (NOTHING EXECUTED):`,
    '',
    `Targets (${targets.length}): ${targets.map(addressOf).join(', ')}`,
    '',
    `Steps (${steps.length}):`,
    ...steps.map(describePlannedStep),
    ...(notes.length > 0 ? ['Notes:', ...notes.map((note) => `  ⚠ ${note}`)] : []),
  ].join('\n');
}

function describePlannedStep(step: PlaybookDryRunStep): string {
  const { index, kind, name, command, timeoutSeconds, retryAttempts, when } = step;
  const words = [
    `  ${index + 1}. [${kind}]`,
    name && `${name}:`,
    command || '(no command)',
    timeoutSeconds && `timeout=${timeoutSeconds}s`,
    retryAttempts && `retry=${retryAttempts}`,
    when && `when=${when}`,
  ];
  return words.filter(Boolean).join(' ');
}

function describeRun(record: PlaybookRunRecord): string {
  const { playbookName, ok, runId, targets } = record;
  const okCount = targets.filter((target) => target.ok).length;
  return [
    `Playbook "${playbookName}" ${ok ? 'completed OK' : 'FAILED'} (runId=${runId}, ${okCount}/${targets.length} target(s) ok):`,
    ...describeTargets(
      record,
      (target) => `Target ${target.target}: ${target.ok ? 'OK' : 'FAILED'}${parenthesized(target.error)}`,
      describeStepOutcome,
    ),
  ].join('\n');
}

function describeStepOutcome(step: PlaybookStepOutcome): string {
  const { stepIndex, name, kind, ok, continuedAfterFailure, error, rolledBack, rollbackError } = step;
  const failure = `FAILED${parenthesized(continuedAfterFailure && 'continued')}${error ? `: ${error}` : ''}`;
  const undone = rollbackError ? `, rollback FAILED${parenthesized(rollbackError)}` : ', rolled back';
  const title = name || `${kind} step ${stepIndex + 1}`;
  return `${title} — ${ok ? describeSuccess(step) : failure}${rolledBack ? undone : ''}`;
}
