/*
 * Turns the steps of a playbook draft into the cards of a step list, with handlers to add, move,
 * remove and edit them. No handler changes a step in place: each builds a new array and passes it
 * to form.change as a patch of the playbook. Each card has a form of its own, whose draft is the
 * step and whose change takes the same path, so the ordinary field builders serve here too. The
 * handlers hold the steps of this one call, so the list must be built anew after a change.
 */
import {
  type AutomationScript,
  type Playbook,
  type PlaybookStep,
  STEP_KINDS,
  type StepRollback,
} from '@tovrel/shared/automation/automation.ts';
import {
  CircleCheck,
  CircleX,
  FileCode,
  FileOutput,
  GitBranch,
  HeartPulse,
  Hourglass,
  Pencil,
  RotateCw,
  SquareTerminal,
  Timer,
  Undo2,
  Variable,
  Workflow,
} from 'lucide-react';
import { optionsOf } from '../../shell/kit/Option.ts';
import type { Field, Form, NumberField } from '../form/Field.ts';
import { allBut, byName, fieldsOf } from '../form/fieldsOf.ts';
import type { StepList } from '../form/StepList.ts';
import { catalogueOf } from '../savedLists.ts';
import { formatEnv, parseEnv } from './envText.ts';

/**
 * Built from STEP_KINDS, so a kind added there gets its option without a change here. Each kind is
 * its own label.
 */
const KIND_LABELS = Object.fromEntries(STEP_KINDS.map((kind) => [kind, kind])) as Record<
  PlaybookStep['kind'],
  string
>;

export function playbookSteps(form: Form<Playbook>): StepList {
  const { draft: playbook, t } = form;
  const { steps } = playbook;
  const setSteps = (next: PlaybookStep[]) => form.change({ steps: next });
  // Cuts out two steps and puts them back in reverse: a, b, c with index 1 becomes a, c, b. The
  // index must be below the last one, or undefined would enter the list.
  const swapWithNext = (index: number) => setSteps(steps.toSpliced(index, 2, steps[index + 1], steps[index]));
  return {
    add: () => setSteps([...steps, { id: newStepId(), kind: 'command', command: '' }]),
    cards: steps.map((step, index) => {
      const stepForm: Form<PlaybookStep> = {
        ...form,
        draft: step,
        // Lays the patch over the step as it was when the card was built, and leaves the other
        // positions alone.
        change: (patch) => setSteps(steps.with(index, { ...step, ...patch })),
      };
      const field = fieldsOf(stepForm);
      // A client may have stored steps that share an id.
      const isFirstOfItsId = steps.findIndex(({ id }) => id === step.id) === index;
      // Two cards must not have the same key, so a repeated id gets its position added: the ids x,
      // y, x give the keys x, y and x@2. A move handler is undefined at the end of the list where
      // there is no neighbour to swap with.
      return {
        key: isFirstOfItsId ? step.id : `${step.id}@${index}`,
        kind: field.choice('kind', Workflow, t.connections.kind, KIND_LABELS),
        name: field.text('name', Pencil, t.connections.step.name),
        fields: [...kindFields(stepForm, playbook), ...runFields(stepForm, playbook)],
        moveUp: index > 0 ? () => swapWithNext(index - 1) : undefined,
        moveDown: index < steps.length - 1 ? () => swapWithNext(index) : undefined,
        remove: () => setSteps(steps.toSpliced(index, 1)),
      };
    }),
  };
}

function newStepId(): string {
  // Each random byte gives one base-36 character by its remainder: 45 leaves 9 and gives "9", 200
  // leaves 20 and gives "k".
  return `st-${Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => (byte % 36).toString(36)).join('')}`;
}

/** What the step does. The fields of the other kinds stay in it. */
function kindFields(form: Form<PlaybookStep>, playbook: Playbook): Field[] {
  const { draft, change, t, store } = form;
  const texts = t.connections.step;
  const { scripts, templates, playbooks } = catalogueOf(store);
  const field = fieldsOf(form);
  switch (draft.kind) {
    case 'script':
      return [
        field.optionalChoice('scriptId', SquareTerminal, texts.script, texts.pickScript, byName(scripts)),
      ];
    case 'wait':
      return [
        {
          ...field.number('waitSeconds', Hourglass, texts.waitSeconds),
          // A wait of 0 is stored as no value at all.
          onChange: (seconds) => change({ waitSeconds: seconds || undefined }),
        } satisfies NumberField,
      ];
    case 'template':
      return [
        field.optionalChoice('templateId', FileCode, texts.template, texts.pickTemplate, byName(templates)),
        field.optionalText('templateTargetPath', FileOutput, texts.targetPath, { mono: true }),
      ];
    case 'playbook':
      // The playbook being edited is left out, so that a step cannot pick the playbook it belongs
      // to.
      return [
        field.optionalChoice(
          'playbookId',
          Workflow,
          t.connections.playbook,
          texts.pickPlaybook,
          byName(allBut(playbook, playbooks)),
        ),
      ];
    case 'healthCheck':
      return [
        field.optionalText('healthUrl', HeartPulse, texts.healthUrl, { mono: true }),
        field.number('healthExpectStatus', CircleCheck, texts.expectStatus),
      ];
    // Covers 'command' and also a kind that no case above names.
    default:
      return [field.text('command', SquareTerminal, t.connections.command, { mono: true, lines: 2 })];
  }
}

/** How the step is run. */
function runFields(form: Form<PlaybookStep>, { onError = 'stop' }: Playbook): (Field | false)[] {
  // A playbook without onError counts as 'stop' here, and the step's default choice names that
  // policy.
  const { draft, change, t, store } = form;
  const { onFailure, playbookForm, step: texts } = t.connections;
  const field = fieldsOf(form);
  // For the other kinds the fields that depend on this become false, which the return type allows
  // for.
  const runsInShell = draft.kind === 'command' || draft.kind === 'script';
  return [
    field.optionalChoice(
      'onError',
      CircleX,
      onFailure,
      texts.defaultOnFailure(onError),
      optionsOf(playbookForm.failurePolicies),
    ),
    runsInShell && field.number('timeoutSeconds', Timer, texts.timeout),
    runsInShell && field.number('retryAttempts', RotateCw, texts.retries),
    runsInShell && field.optionalText('when', GitBranch, texts.when, { mono: true }),
    draft.kind === 'command' && {
      control: 'parsed',
      icon: Variable,
      label: texts.env,
      initialText: formatEnv(draft.env),
      // A blank text makes env undefined, which is how a step without variables is stored.
      onChange: (text: string) => change({ env: parseEnv(text) }),
    },
    draft.rollback !== undefined && {
      control: 'note',
      icon: Undo2,
      label: texts.undo(describeUndo(draft.rollback, catalogueOf(store).scripts)),
    },
  ];
}

function describeUndo({ command, scriptId }: StepRollback, scripts: readonly AutomationScript[]): string {
  // The command comes first, then the script's name. A script that is gone or has no name shows as
  // its id, and with neither set the text is empty.
  return command || scripts.find(({ id }) => id === scriptId)?.name || (scriptId ?? '');
}
