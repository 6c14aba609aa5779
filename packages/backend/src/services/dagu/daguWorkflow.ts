import { createRequire } from 'node:module';
import type { Playbook, PlaybookParam, PlaybookStep } from '@tovrel/shared/automation/automation.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../util/present.ts';
import { shortId } from '../../util/shortId.ts';
import { quoteExpandingWord } from '../../util/text/quoteExpandingWord.ts';
import { quotePosixWord } from '../../util/text/quotePosixWord.ts';
import { planDag, validateDag } from '../automation/playbooks/planDag.ts';

const MAX_PARALLEL_STEPS = 4;

/** They take the place of the document's own. */
export interface DaguImportOptions {
  name?: string;
  description?: string;
}

export interface DaguImport {
  playbook: Playbook;
  /** What could only be approximated. */
  warnings: string[];
}

/** Converts the text of a workflow; fails, with line and column, for one that is no YAML. */
export function parseDaguYaml(yamlText: string, options?: DaguImportOptions): DaguImport {
  // Read here, so that no start pays for it.
  const { parse }: typeof import('yaml') = createRequire(import.meta.url)('yaml');
  // Without merging, a step that takes its command from another one ("<<: *other") would do nothing and succeed.
  const document: unknown = parse(yamlText, { merge: true });
  if (typeof document !== 'object' || document === null) throw new Error('Invalid dagu YAML: not a document');
  return parseDaguWorkflow(document, options);
}

/** Builds the playbook of a workflow; it stores nothing and never fails for what the document holds. */
export function parseDaguWorkflow(document: unknown, options: DaguImportOptions = {}): DaguImport {
  const workflow = asRecord(document);
  const given: unknown[] = Array.isArray(workflow.steps) ? workflow.steps : [];
  const warnings = given.length > 0 ? [] : ['No steps found in the dagu document.'];
  const steps = given.map((step, index) => convertStep(asRecord(step), index, warnings));
  const planFault = validateDag(steps);
  if (planFault) warnings.push(`DAG validation: ${planFault}`);
  const params = Object.entries(workflow.params ?? {}).map(convertParam);
  const playbook = present({
    id: shortId('dagu'),
    name: options.name ?? textOf(workflow.name) ?? 'dagu workflow',
    steps,
    description: (options.description ?? textOf(workflow.description)) || undefined,
    params: params.length > 0 ? params : undefined,
    maxParallelSteps: MAX_PARALLEL_STEPS,
  });
  return { playbook, warnings };
}

/** One line for each wave of steps that may run side by side. */
export function daguExecutionPlan({ steps }: Pick<Playbook, 'steps'>): string {
  const nameOf = (index: number) => steps[index]!.name ?? steps[index]!.id;
  return planDag(steps)
    .batches.map((wave, index) => `  [wave ${index + 1}] ${wave.map(nameOf).join(', ')}`)
    .join('\n');
}

function convertStep(step: PlainObject, index: number, warnings: string[]): PlaybookStep {
  const id = (textOf(step.id) ?? textOf(step.name) ?? `step-${index + 1}`).replace(/[^\w-]/gu, '-');
  const { limit } = asRecord(step.retry_policy);
  if (Number(limit) > 1) {
    warnings.push(
      `Step "${id}": retry_policy(limit=${limit}) noted — Tovrel retries onError via the runbook engine.`,
    );
  }
  const [precondition] = listOf(step.preconditions);
  if (typeof precondition === 'string')
    warnings.push(`Step "${id}": precondition mapped to a when condition.`);
  const depends = listOf(step.depends).map(String);
  const goesOn = step.continue_on === true || step.continue_on === 'continue' || step.continue_on === 'true';
  return present({
    id,
    kind: 'command' as const,
    command: commandOf(step),
    dependsOn: depends.length > 0 ? depends : undefined,
    name: textOf(step.name) ?? textOf(step.id),
    onError: goesOn ? ('continue' as const) : undefined,
    when: conditionOf(precondition),
  });
}

function commandOf({ run, command, cmd, script, call }: PlainObject): string {
  const given = lineOf(run) ?? lineOf(command) ?? lineOf(cmd);
  if (given) return given;
  if (script) return `bash -c "${String(script).replace(/[\\"$`]/g, '\\$&')}"`;
  return call ? `# call sub-workflow: ${call}` : 'true';
}

/** A line, or the words of one. */
function lineOf(given: unknown): string | undefined {
  return textOf(
    Array.isArray(given) ? given.map((word) => quoteExpandingWord(String(word))).join(' ') : given,
  );
}

/**
 * A command that succeeds when the precondition holds. With `expected`, a condition that is made of variables or
 * command substitutions is compared itself, and any other is a command whose output is.
 */
function conditionOf(precondition: unknown): string | undefined {
  if (typeof precondition === 'string') return precondition;
  const members = asRecord(precondition);
  const [condition, expected] = [textOf(members.condition), textOf(members.expected)];
  if (!condition || expected === undefined) return condition;
  const actual = /^[$`]/.test(condition) ? `"${condition}"` : `"$(${condition})"`;
  return expected.startsWith('re:')
    ? `printf '%s\\n' ${actual} | grep -Eq -- ${quotePosixWord(expected.slice('re:'.length))}`
    : `test ${actual} = ${quotePosixWord(expected)}`;
}

function convertParam([name, definition]: [string, unknown]): PlaybookParam {
  const given = typeof definition === 'string' ? definition : asRecord(definition).default;
  // A number stays one here; whoever reads the catalogue gets it as a text.
  return given === undefined || given === null || given === ''
    ? { name }
    : { name, defaultValue: given as string };
}

function textOf(value: unknown): string | undefined {
  return String(value ?? '') || undefined;
}

function listOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  return value ? [value] : [];
}
