/*
 * Describes how triggers are listed, drafted, saved and edited in the connection manager. The form
 * builds its fields from the draft's kind, so conditionFields puts other inputs between the kind
 * and the action for each kind. Texts that must parse (cron, timezone, regex) go through the
 * textProblems helpers, whose message is attached to the field as its problem. The store does the
 * saving and deleting.
 */
import type { AutomationTrigger } from '@tovrel/shared/automation/automation.ts';
import {
  Clock,
  Equal,
  Gauge,
  Globe,
  Hash,
  Play,
  Power,
  Regex,
  Search,
  ShieldAlert,
  Timer,
  Webhook,
  Workflow,
  Zap,
} from 'lucide-react';
import type { ChoiceField, Field, Form } from '../form/Field.ts';
import { byName, fieldsOf } from '../form/fieldsOf.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';
import { enabledColumn, localTime, nameColumn, newId } from './common.ts';
import { problemInCron, problemInPattern, problemInTimezone } from './textProblems.ts';

/**
 * The keys are the stored op values, the signs are what the choice shows. 'gt' comes first here
 * and is also what saveDraft falls back to, so the two have to change together.
 */
const OPERATOR_SIGNS = { gt: '>', gte: '≥', lt: '<', lte: '≤', eq: '=' };

export const triggers: ConnectionManagerSectionDefinition<AutomationTrigger> = {
  id: 'triggers',
  labelKey: 'triggers',
  icon: ShieldAlert,
  getEntries: (store) => catalogueOf(store).triggers ?? [],
  // A new trigger is a substring pattern with a cooldown of 300 seconds, which is five minutes. It
  // has no op, so a draft switched to threshold depends on the fallback in saveDraft.
  createDraft: () => ({
    id: newId('trg'),
    name: '',
    enabled: true,
    kind: 'pattern',
    match: '',
    matchMode: 'substring',
    action: 'run-playbook',
    playbookId: '',
    cooldownSeconds: 300,
    createdAt: Date.now(),
  }),
  // The operator that the choice shows counts, also when nobody has touched it.
  saveDraft: (store, draft, opened) =>
    store.saveTrigger(draft.kind === 'threshold' ? { ...draft, op: draft.op ?? 'gt' } : draft, opened),
  deleteEntry: (store, id) => store.deleteTrigger(id),

  columns: (t) => [
    nameColumn(t),
    { header: t.connections.kind, cell: ({ kind }) => kind, width: '60px' },
    {
      header: t.connections.triggerForm.fires,
      // A trigger without a last firing shows the bare count, 0 if that is absent too; one with 3
      // firings shows "3 · " and the local time of the last.
      cell: ({ fireCount = 0, lastFiredAt }) =>
        lastFiredAt ? `${fireCount} · ${localTime(lastFiredAt)}` : fireCount,
    },
    enabledColumn(t),
  ],
  emptyText: (t) => t.connections.empty.triggers,
  note: (t) => t.connections.triggerForm.whoFires,

  fields(form) {
    const { change, t, store } = form;
    const { kind, playbook, selectPlaybook, state, states, triggerForm: texts } = t.connections;
    const field = fieldsOf(form);
    return [
      field.text('name', ShieldAlert, t.common.name),
      field.choice('kind', Zap, kind, texts.kinds),
      ...conditionFields(form),
      field.choice('action', Play, texts.action, texts.actions),
      {
        ...field.optionalChoice(
          'playbookId',
          Workflow,
          playbook,
          selectPlaybook,
          byName(catalogueOf(store).playbooks),
        ),
        // Every trigger has the field: without a playbook it is the empty text.
        onChange: (playbookId) => change({ playbookId }),
      } satisfies ChoiceField,
      field.number('cooldownSeconds', Timer, texts.cooldown),
      field.flag('enabled', Power, state, states),
    ];
  },
};

/** When the trigger fires. The fields of the other kinds stay in it. */
function conditionFields(form: Form<AutomationTrigger>): Field[] {
  const { draft, t } = form;
  const { cron, triggerForm: texts } = t.connections;
  const field = fieldsOf(form);
  switch (draft.kind) {
    case 'threshold':
      return [
        field.text('metric', Gauge, texts.metric, { mono: true }),
        field.choice('op', Equal, texts.operator, OPERATOR_SIGNS),
        { ...field.number('value', Hash, texts.value), signed: true },
      ];
    // An empty cron text counts as no problem, while one that validateCron rejects shows its
    // reason. The timezone is tested by reading the present moment in it.
    case 'schedule':
      return [
        field.text('cron', Clock, cron, { mono: true, problem: problemInCron(draft.cron) }),
        field.optionalText('timezone', Globe, texts.timezone, { problem: problemInTimezone(draft.timezone) }),
      ];
    case 'webhook':
      return [{ control: 'note', icon: Webhook, label: texts.webhookHint }];
    // Takes 'pattern', the kind of a new draft. A match such as "(" is fine as a substring but
    // makes new RegExp throw, so the check runs in regex mode alone.
    default:
      return [
        field.text('match', Search, texts.match, {
          mono: true,
          problem: draft.matchMode === 'regex' ? problemInPattern(draft.match) : undefined,
        }),
        field.choice('matchMode', Regex, texts.matchMode, texts.matchModes),
      ];
  }
}
