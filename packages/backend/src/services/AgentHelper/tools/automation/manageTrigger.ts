import {
  type AutomationTrigger,
  MATCH_MODES,
  THRESHOLD_OPERATORS,
  TRIGGER_ACTIONS,
  TRIGGER_KINDS,
  type TriggerFireRecord,
} from '@tovrel/shared/automation/automation.ts';
import { z } from 'zod';
import { present } from '../../../../util/present.ts';
import { shortId } from '../../../../util/shortId.ts';
import { findPatternFault } from '../../../../util/text/userPatterns.ts';
import { hasIdOrName, nameKey } from '../../../automation/catalogue/names.ts';
import { listPlaybookCommands } from '../../../automation/playbooks/playbookContents.ts';
import { inScope } from '../../../automation/triggers/TriggerEngine.ts';
import { type CatalogueCall, catalogueTool, changesWhatRuns, listing, quoteRecord } from './toolFrame.ts';

const DEFAULT_FIRES_LIMIT = 20;

export const manageTriggerSchema = z.object({
  action: z.enum(['create', 'update', 'delete', 'list', 'enable', 'disable', 'fires']),
  id: z.string().optional().describe('Trigger id (update/delete/enable/disable).'),
  name: z.string().optional().describe('Trigger name (create/update, or lookup).'),
  kind: z.enum(TRIGGER_KINDS).optional(),
  match: z.string().optional().describe('pattern kind: text/regex to match.'),
  matchMode: z.enum(MATCH_MODES).optional(),
  metric: z.string().optional().describe('threshold kind: metric name (e.g. cpuUsagePercent).'),
  op: z.enum(THRESHOLD_OPERATORS).optional(),
  value: z.number().optional().describe('threshold kind: numeric threshold.'),
  scopeHosts: z.array(z.string()).optional().describe('only react to these hosts (empty = all).'),
  actionType: z.enum(TRIGGER_ACTIONS).optional().describe('what to do on match.'),
  playbookId: z.string().optional().describe('playbook id or name to run/propose.'),
  cooldownSeconds: z.number().optional().describe('seconds between firings (default 300).'),
  limit: z.number().optional().describe('fires action: max records (default 20).'),
});

type Fields = Partial<AutomationTrigger>;

/** The engine follows by itself: every write of the catalogue reloads it. */
export const manageTrigger = catalogueTool<z.output<typeof manageTriggerSchema>>(
  'manage_trigger',
  async ({ action, id, name, actionType, limit, ...rest }, call) => {
    const { catalogue, context } = call;
    const fields = present({ ...rest, name: name?.trim(), action: actionType });
    if (action === 'list')
      return listing('Triggers', catalogue.listTriggers().map(summarize), 'No triggers configured.');
    if (action === 'fires') return describeFires(context.triggerEngine?.listFires() ?? [], limit);
    if (action === 'create') return create(fields, call);

    const key = id || name;
    if (!key) return `${action} requires id or name.`;
    const stored = catalogue.listTriggers().find(hasIdOrName(key));
    if (!stored) return `No trigger "${key}".`;
    if (action === 'update') return update(stored, fields, call);
    if (action === 'delete') {
      catalogue.deleteTrigger(key);
      return `Deleted trigger "${key}".`;
    }
    const refusal = action === 'enable' && (await judge(stored, call));
    if (refusal) return refusal;
    return catalogue.setTriggerEnabled(key, action === 'enable')
      ? `Trigger "${key}" ${action}d.`
      : `No trigger "${key}".`;
  },
  { unavailable: 'Automation store with trigger support is not available in this runtime.' },
);

async function create(fields: Fields, call: CatalogueCall): Promise<string> {
  const { name, kind, playbookId, action = 'run-playbook' } = fields;
  if (!name) return 'create requires a name.';
  if (!kind) return 'create requires a kind (pattern|threshold|webhook|schedule).';
  if (!playbookId) return 'create requires playbookId.';
  const entry = { id: shortId('trg'), enabled: true, ...fields, name, kind, action, playbookId };
  const refusal = findMatchFault(entry) ?? (await judge(entry, call));
  if (refusal) return refusal;
  const { id } = call.catalogue.upsertTrigger({ ...entry, createdAt: Date.now(), fireCount: 0 });
  return `Created trigger "${name}" (${id}) [${kind}] → ${action} ${playbookId}.${noteIfIdle(entry, call)}`;
}

/** A model that hears only of a new trigger would promise the user that it fires. */
function noteIfIdle(trigger: AutomationTrigger, { catalogue, context }: CatalogueCall): string {
  const { kind, match, metric, op, value, cron, scopeHosts, playbookId } = trigger;
  const lacks = {
    pattern: !match && 'a match',
    threshold: !(metric && op && value !== undefined) && 'a metric, an op and a value',
    schedule: !cron && 'a cron expression, which the user sets in the connection manager',
    webhook: false,
  }[kind];
  if (lacks) return ` It cannot fire yet: it lacks ${lacks}.`;
  if (!catalogue.getPlaybook(playbookId)) return ` But there is no playbook "${playbookId}".`;
  if (kind === 'schedule' || kind === 'webhook')
    return context.keepsNoSchedule ? ' But the desktop fires no triggers of this kind.' : '';
  const isWatched =
    !scopeHosts?.length ||
    context.terminalService.getDisplayTerminals().some(({ id }) => inScope(trigger, id));
  if (!isWatched)
    return ' It cannot fire yet: scopeHosts takes the ids of tabs, and no tab that is open here has one of these.';
  if (kind === 'pattern') return '';
  return context.keepsNoSchedule
    ? ' It fires only while a monitor panel shows the machine.'
    : ' But this server samples no machines: it fires only on samples that come by the event mesh.';
}

async function update(stored: AutomationTrigger, fields: Fields, call: CatalogueCall): Promise<string> {
  const changed = { ...stored, ...fields };
  const newName = nameKey(changed.name);
  if (
    newName !== nameKey(stored.name) &&
    call.catalogue.listTriggers().some(({ name }) => nameKey(name) === newName)
  ) {
    return `Another trigger is already named "${changed.name}".`;
  }
  const refusal = changesWhatRuns(fields) && (findMatchFault(changed) ?? (await judge(changed, call)));
  if (refusal) return refusal;
  // The operator may have changed or deleted it before answering.
  const current = call.catalogue.listTriggers().find(({ id }) => id === stored.id);
  if (!current) return `No trigger "${stored.name}".`;
  const { name, id } = call.catalogue.upsertTrigger({ ...current, ...fields });
  return `Updated trigger "${name}" (${id}).`;
}

function findMatchFault({ matchMode, match = '' }: AutomationTrigger): string | undefined {
  const fault = matchMode === 'regex' && findPatternFault(match);
  return fault ? `Invalid match: ${fault}` : undefined;
}

/** A change that is only proposed is judged when it runs. */
async function judge({ action, playbookId }: AutomationTrigger, { catalogue, refusalOf }: CatalogueCall) {
  const playbook = action !== 'propose-change' && catalogue.getPlaybook(playbookId);
  return playbook ? refusalOf(listPlaybookCommands(playbook, catalogue), [playbook]) : undefined;
}

function summarize(trigger: AutomationTrigger): string {
  const { enabled, name, kind, action = 'run-playbook', playbookId, scopeHosts, fireCount = 0 } = trigger;
  const hosts = scopeHosts?.length ? ` @${scopeHosts.join(',')}` : '';
  const fired = fireCount > 0 ? ` (fired ${fireCount}x)` : '';
  return `  ${enabled ? '●' : '○'} ${name} [${kind} ${conditionOf(trigger)}] → ${action} ${playbookId}${hosts}${fired}`;
}

function conditionOf({ kind, match = '', metric, op, value }: AutomationTrigger): string {
  if (kind === 'pattern') return `"${match}"`;
  return kind === 'threshold' ? [metric, op, value].join(' ') : kind;
}

function describeFires(fires: readonly TriggerFireRecord[], limit = DEFAULT_FIRES_LIMIT): string {
  if (fires.length === 0) return 'No trigger firings recorded yet.';
  const lines = fires.slice(0, Math.max(1, limit)).map((fire) => {
    const { at, triggerName, kind, reason, action = 'run-playbook', playbookId, outcome } = fire;
    return `  [${new Date(at).toISOString()}] ${triggerName} (${kind}): ${reason} → ${action} ${playbookId}${outcome ? ` — ${quoteRecord(outcome)}` : ''}`;
  });
  return [`Recent trigger firings (${lines.length} of ${fires.length}):`, ...lines].join('\n');
}
