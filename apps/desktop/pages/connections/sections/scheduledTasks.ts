/*
 * Defines the section for tasks on a cron schedule: list, form, and an action that asks the agent
 * to run a task at once. A task runs a command or a playbook, and playbookId alone decides which:
 * whatRunsField reads and writes it, and the form adds the playbook choice only while it is set.
 * Cron, time zone and pause date are free texts, so their problems are worked out from the draft
 * whenever the fields are built. They are shown at the field, while saveDraft passes the draft on
 * without looking at them.
 */
import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import {
  Bell,
  CircleCheck,
  CirclePause,
  CircleX,
  Clock,
  Globe,
  History,
  Play,
  Power,
  RotateCw,
  ShieldCheck,
  SquareTerminal,
  Timer,
  Workflow,
} from 'lucide-react';
import type { ChoiceField, Form } from '../form/Field.ts';
import { allBut, byName, fieldsOf } from '../form/fieldsOf.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';
import { askAgent } from './askAgent.ts';
import { enabledColumn, nameColumn, newId } from './common.ts';
import { problemInCron, problemInDate, problemInTimezone } from './textProblems.ts';

const log = logger('scheduledTasks');

export const scheduledTasks: ConnectionManagerSectionDefinition<ScheduledTask> = {
  id: 'scheduledTasks',
  labelKey: 'scheduledTasks',
  icon: ShieldCheck,
  getEntries: (store) => catalogueOf(store).scheduledTasks,
  // The cron text means minute 0 of hour 2 on every day, so a new task is enabled and set to 02:00
  // daily until changed.
  createDraft: () => ({ id: newId('sch'), name: '', cron: '0 2 * * *', command: '', enabled: true }),
  saveDraft: (store, draft, opened) => store.saveScheduledTask(draft, opened),
  deleteEntry: (store, id) => store.deleteScheduledTask(id),

  columns: (t) => [
    nameColumn(t),
    {
      header: t.connections.taskForm.cronColumn,
      // Gives "0 2 * * * @ Europe/Berlin" for a task with that time zone, and the bare cron text
      // for one without.
      cell: ({ cron, timezone }) => (timezone ? `${cron} @ ${timezone}` : cron),
      look: 'mono',
    },
    enabledColumn(t),
  ],
  emptyText: (t) => t.connections.empty.scheduledTasks,
  note: (t) => t.connections.taskForm.whoRuns,
  play: {
    label: (t) => t.connections.taskForm.runNow,
    run({ id }, chatId) {
      // Names the task by id, so that two tasks with the same name stay apart.
      const prompt = `Use the manage_scheduled_task tool with action="runNow" and id="${id}". Report exactly what it returns.`;
      // The info line is written only if the request succeeds; a rejection skips it and goes on to
      // inBackground.
      log.inBackground(
        'runNow',
        askAgent(chatId, prompt).then(() => log.info('runNow')),
      );
    },
  },

  fields(form) {
    const { draft, t, store } = form;
    const { cron, state, states, playbook, selectPlaybook, taskForm: texts } = t.connections;
    const catalogue = catalogueOf(store);
    // The tasks that can follow this one. A disabled task stays on offer with a mark in its label,
    // and is shown by its id if it has no name. The mark goes into a copy, so it does not reach
    // the stored task.
    const others = allBut(draft, catalogue.scheduledTasks).map((task) =>
      task.enabled ? task : { ...task, name: texts.disabledNext(task.name || task.id) },
    );
    const field = fieldsOf(form);
    return [
      field.text('name', ShieldCheck, t.common.name),
      field.text('cron', Clock, cron, { mono: true, problem: problemInCron(draft.cron) }),
      field.text('command', SquareTerminal, texts.command, { mono: true, lines: 3 }),
      field.flag('enabled', Power, state, states),
      field.optionalText('timezone', Globe, texts.timezone, { problem: problemInTimezone(draft.timezone) }),
      field.flag('catchUp', History, texts.catchUp, texts.catchUps),
      whatRunsField(form),
      Boolean(draft.playbookId) &&
        field.optionalChoice('playbookId', Workflow, playbook, selectPlaybook, byName(catalogue.playbooks)),
      field.number('retryAttempts', RotateCw, texts.retryAttempts),
      field.number('retryDelaySeconds', Timer, texts.retryDelay),
      field.number('alertAfterFailures', Bell, texts.alertAfterFailures),
      field.optionalText('pausedUntil', CirclePause, texts.pausedUntil, {
        problem: problemInDate(draft.pausedUntil),
      }),
      field.optionalChoice(
        'onSuccess',
        CircleCheck,
        texts.onSuccess,
        texts.nothingOnSuccess,
        byName(others, texts.nextOnSuccess),
      ),
      field.optionalChoice(
        'onFailure',
        CircleX,
        t.connections.onFailure,
        texts.nothingOnFailure,
        byName(others, texts.nextOnFailure),
      ),
    ];
  },
};

/** The command stays when a playbook is chosen: the scheduler does not look at it then. */
function whatRunsField({ draft, change, t, store }: Form<ScheduledTask>): ChoiceField {
  // An empty playbookId counts like an absent one here, and both read as 'command'.
  const { runs, runsCommand, runsPlaybook } = t.connections.taskForm;
  return {
    control: 'choice',
    icon: Play,
    label: runs,
    value: draft.playbookId ? 'playbook' : 'command',
    options: [
      { value: 'command', label: runsCommand },
      { value: 'playbook', label: runsPlaybook },
    ],
    // Going back to the command clears playbookId and makes sure that command is a text. Choosing
    // the playbook keeps an id that is already set, else takes the first in the catalogue, because
    // without an id the value would still read 'command'. That is also what it reads when the
    // catalogue has no playbooks.
    onChange(chosen) {
      if (chosen === 'command') change({ playbookId: undefined, command: draft.command ?? '' });
      else change({ playbookId: draft.playbookId || (catalogueOf(store).playbooks[0]?.id ?? '') });
    },
  };
}
