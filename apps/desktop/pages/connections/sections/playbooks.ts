/*
 * Defines the playbooks section: its way to the store, the list's columns, the form and a dry run.
 * The form has two parts built from the same draft: the fields hold the settings of the whole
 * playbook, while playbookSteps makes the cards of its steps. The dry run is not carried out here:
 * it becomes a written request, which goes to the agent in the chat that the caller names.
 */
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { CircleX, FolderTree, Info, Pencil, ServerOff, Split, Timer, Workflow } from 'lucide-react';
import type { NumberField } from '../form/Field.ts';
import { byName, fieldsOf } from '../form/fieldsOf.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';
import { askAgent } from './askAgent.ts';
import { localTime, nameColumn, newId, tick } from './common.ts';
import { playbookSteps } from './playbookSteps.ts';

const log = logger('playbooks');

export const playbooks: ConnectionManagerSectionDefinition<Playbook> = {
  id: 'playbooks',
  labelKey: 'playbooks',
  icon: Workflow,
  getEntries: (store) => catalogueOf(store).playbooks,
  createDraft: () => ({ id: newId('pb'), name: '', description: '', steps: [], onError: 'stop' }),
  saveDraft: (store, draft, opened) => store.savePlaybook(draft, opened),
  deleteEntry: (store, id) => store.deletePlaybook(id),

  columns: (t) => [
    nameColumn(t),
    {
      header: t.connections.playbookForm.steps,
      cell: ({ steps }) => steps.length,
      look: 'figure',
      width: '44px',
    },
    {
      header: t.connections.playbookForm.lastRun,
      // lastRunOk counts only once a run is on record, so a playbook that has not run shows a dash
      // and not ✗.
      cell: ({ lastRunAt, lastRunOk }) => (lastRunAt ? `${tick(lastRunOk)} ${localTime(lastRunAt)}` : '—'),
    },
  ],
  emptyText: (t) => t.connections.empty.playbooks,
  play: {
    label: (t) => t.connections.playbookForm.dryRun,
    run({ name }, chatId) {
      const prompt = `Use the run_playbook tool with name "${name}" and dryRun=true. Report the plan it returns.`;
      // The promise goes to the logger and is not returned, so run does not wait for the agent.
      log.inBackground('dry-run', askAgent(chatId, prompt));
    },
  },

  fields(form) {
    const { draft, change, t, store } = form;
    // With the targets web1 and web2 and the tag db, names becomes "web1, web2, db", and the empty
    // group choice then shows these in place of the local scope. The hint appears only when there
    // are neither groups nor such names.
    const { groups } = catalogueOf(store);
    // The agent can name machines and tags, which the form does not write.
    const names = [...(draft.targets ?? []), ...(draft.tags ?? [])].join(', ');
    const { description, onFailure, playbookForm: texts } = t.connections;
    const field = fieldsOf(form);
    return [
      field.text('name', Workflow, t.common.name),
      field.text('description', Pencil, description),
      field.optionalChoice(
        'groupId',
        FolderTree,
        texts.scope,
        names ? texts.namedScope(names) : texts.localScope,
        byName(groups, texts.groupScope),
      ),
      groups.length === 0 && !names && { control: 'note', icon: Info, label: texts.scopeHint },
      field.choice('onError', CircleX, onFailure, texts.failurePolicies),
      field.choice('onTargetError', ServerOff, texts.onTargetError, texts.targetFailurePolicies),
      {
        ...field.number('maxParallelTargets', Split, texts.maxParallelTargets),
        // Undefined stays undefined, so the setting can be left out, while 0 or less is raised to
        // 1.
        onChange: (count) =>
          change({ maxParallelTargets: count === undefined ? undefined : Math.max(count, 1) }),
      } satisfies NumberField,
      field.number('maxRuntimeMinutes', Timer, texts.maxRuntimeMinutes),
    ];
  },
  steps: playbookSteps,
};
