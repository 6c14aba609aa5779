/*
 * Checks a playbook definition of unknown shape and lists its faults as errors or warnings. Steps
 * are first read into a shape the checks can rely on, then checked one by one while their ids are
 * gathered, and only then are dependencies compared with the full set of ids and searched for a
 * cycle. Faults of content become issues, whereas some members of a wrong type end the run with a
 * TypeError.
 */
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

export interface PlaybookLintIssue {
  /** Only an error keeps a version from being saved. */
  severity: 'error' | 'warning';
  rule: string;
  message: string;
  stepIndex?: number;
}

/**
 * The members stay unknown because the definition comes unchecked; after reading, only the command
 * is sure to be a text and dependsOn a list.
 */
interface LintedStep {
  id?: unknown;
  kind?: unknown;
  command?: string;
  scriptId?: unknown;
  waitSeconds?: unknown;
  rollback?: unknown;
  dependsOn?: readonly unknown[];
}

const LINTED_KINDS: readonly unknown[] = ['command', 'script', 'wait'];

/**
 * The listed words count anywhere in the command, in any case, but only whole: "rm -rf x" and
 * "echo update" match, "inform" does not.
 */
const MUTATING =
  /\b(?:rm|mv|cp|dd|mkfs|format|delete|drop|truncate|update|upgrade|install|uninstall|apply|patch|deploy|restart|reload|stop|kill|chmod|chown|systemctl\s+(?:start|stop|restart|enable|disable)|sed\s+-i)\b|\b>\s*\/\b/i;

/** Whether a command looks as if it changed something. */
export function isMutating(command: string | undefined): boolean {
  // The pattern has no g flag, so test() carries no position over from one command to the next.
  return MUTATING.test(command ?? '');
}

/**
 * Warnings do not count against a definition. A member of a wrong type makes this throw instead of
 * returning false.
 */
export function lintOk(def: unknown): boolean {
  return lintPlaybook(def).every(({ severity }) => severity !== 'error');
}

/** What is wrong with a definition; fails, naming the member, when one is of a type that no playbook has there. */
export function lintPlaybook(def: unknown): PlaybookLintIssue[] {
  if (typeof def !== 'object' || def === null) return [error('invalid', 'playbook is not an object')];
  const { name, steps: givenSteps, params } = def as PlainObject;
  // A missing name does not end the lint, so it is reported along with whatever else is found.
  // Missing steps do end it, since the later checks have nothing to work on.
  const issues = typeof name === 'string' && name ? [] : [error('name', 'playbook needs a name')];
  if (!Array.isArray(givenSteps) || givenSteps.length === 0) {
    return [...issues, error('steps', 'playbook needs at least one step')];
  }

  const steps = givenSteps.map(readStep);
  const declared = new Set(
    readList(params, 'params').map((param, i) => readRecord(param, `params[${i}]`).name),
  );
  const ids = new Set<unknown>();
  for (const [index, step] of steps.entries()) {
    // The spread drains the generator before this step's id joins the set. Added earlier, the id
    // would be reported as a duplicate of itself. Steps without an id never enter the set and so
    // are never duplicates.
    issues.push(...lintStep(step, index, ids, declared));
    if (step.id) ids.add(step.id);
  }
  // This needs a second pass: a step may depend on one that stands further down, whose id is
  // unknown until the first pass is over.
  for (const [index, { dependsOn = [] }] of steps.entries()) {
    for (const id of dependsOn.filter((entry) => !ids.has(entry))) {
      issues.push(error('depends-missing', `step ${index} depends on unknown step '${id}'`, index));
    }
  }
  const cycle = findDependsCycle(steps);
  if (cycle) issues.push(error('depends-cycle', `dependsOn cycle: ${cycle.join(' -> ')}`));
  return issues;
}

function* lintStep(
  { id, kind, command = '', scriptId, waitSeconds, rollback }: LintedStep,
  index: number,
  earlierIds: ReadonlySet<unknown>,
  params: ReadonlySet<unknown>,
): Generator<PlaybookLintIssue> {
  // Builds an error for this step, with its index both in the text and as a member.
  const found = (rule: string, what: string) => error(rule, `step ${index} ${what}`, index);
  if (!LINTED_KINDS.includes(kind)) yield found('step-kind', 'has invalid kind');
  if (kind === 'command' && !command.trim()) yield found('step-empty', '(command) is empty');
  if (kind === 'script' && !scriptId) yield found('step-empty', '(script) has no scriptId');
  if (kind === 'wait' && !(typeof waitSeconds === 'number' && waitSeconds > 0)) {
    yield found('step-wait', '(wait) needs waitSeconds > 0');
  }
  // Of two steps with the same id, the later one gets the issue.
  if (earlierIds.has(id)) yield error('step-id-dup', `duplicate step id '${id}'`, index);
  for (const [, name] of command.matchAll(/\{\{param\.(\w+)\}\}/g)) {
    if (!params.has(name)) yield found('param-undefined', `references undefined param '${name}'`);
  }
  // The spread comes first so that the severity after it replaces "error".
  if (kind !== 'wait' && !rollback && isMutating(command)) {
    yield { ...found('no-rollback', 'mutates state but has no rollback'), severity: 'warning' };
  }
}

/** The names along the first cycle of dependencies, the first of them once more at the end. */
export function findDependsCycle(steps: readonly LintedStep[]): string[] | undefined {
  // Dependencies on unknown ids are left out of the graph, as they are reported separately and
  // cannot close a cycle.
  const ids = new Set(steps.map(({ id }) => id).filter(Boolean));
  // A step without an id gets a key from its index, such as "#2". When two steps share an id, the
  // later one's dependencies replace the earlier one's in the map.
  const edges = new Map(
    steps.map(({ id, dependsOn = [] }, index) => [
      String(id || `#${index}`),
      dependsOn.filter((entry) => ids.has(entry)).map(String),
    ]),
  );
  // Holds nodes that have been followed to the end. They need no second visit, which keeps the
  // search short when many steps share a dependency.
  const explored = new Set<string>();
  const path: string[] = [];
  const visit = (node: string): string[] | undefined => {
    if (explored.has(node)) return undefined;
    // Meeting a node that is still on the path closes a cycle, and the slice drops the steps that
    // merely led to it. With x -> a -> b -> a the path is x, a, b, and the result is a, b, a.
    if (path.includes(node)) return [...path.slice(path.indexOf(node)), node];
    path.push(node);
    const cycle = visitAll(edges.get(node) ?? []);
    path.pop();
    explored.add(node);
    return cycle;
  };
  // Iterator helpers are lazy, so nodes after the first cycle found are not visited.
  const visitAll = (nodes: Iterable<string>) => Iterator.from(nodes).map(visit).find(Boolean);
  return visitAll(edges.keys());
}

function error(rule: string, message: string, stepIndex?: number): PlaybookLintIssue {
  // The index is left out instead of being set to undefined; comparing with undefined keeps index
  // 0.
  return { severity: 'error', rule, message, ...(stepIndex !== undefined && { stepIndex }) };
}

function readStep(given: unknown, index: number): LintedStep {
  const step = readRecord(given, `steps[${index}]`);
  const command = step.command ?? '';
  if (typeof command !== 'string') throw new TypeError(`steps[${index}].command must be a text.`);
  return { ...step, command, dependsOn: readList(step.dependsOn, `steps[${index}].dependsOn`) };
}

/**
 * Only null and undefined throw. Another value that is no plain object is read as an empty record,
 * so that a step of this sort shows up as one with an invalid kind.
 */
function readRecord(value: unknown, place: string): PlainObject {
  if (value === null || value === undefined) throw new TypeError(`${place} must be an object.`);
  return isPlainObject(value) ? value : {};
}

/**
 * Null and undefined count as an empty list; anything else that is no array throws.
 */
function readList(value: unknown, place: string): unknown[] {
  const list = value ?? [];
  if (!Array.isArray(list)) throw new TypeError(`${place} must be a list.`);
  return list;
}
