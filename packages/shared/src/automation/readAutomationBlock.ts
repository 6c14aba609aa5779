/*
 * Turns a stored automation catalogue of unknown shape into one that fits its types. Small readers
 * for single values are combined by `record` and `records` into one reader for the whole tree,
 * built once when the module loads. Each reader hands back the identical value when nothing had to
 * change, and the levels above compare by identity, so a sound catalogue passes through uncopied
 * and a repair copies only the path down to it.
 */
import type { AutomationBlock } from '../settings/settings.ts';
import { asRecord, isPlainObject, type PlainObject } from '../util/plainObject.ts';

/** Answers the very value when it is sound, else what stands in for it; undefined leaves the member out. */
type Reader = (value: unknown) => unknown;

/**
 * 7 becomes "7" and an object its JSON, while null counts as missing.
 */
const text: Reader = (value) => {
  if (value === undefined || value === null) return undefined;
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
};
const requiredText: Reader = (value) => text(value) ?? '';
/**
 * "30" becomes 30. A blank string stays a string and "abc" becomes NaN; neither is finite, so the
 * member is dropped.
 */
const number: Reader = (value) => {
  const read = typeof value === 'string' && value.trim() ? Number(value) : value;
  return Number.isFinite(read) ? read : undefined;
};
/**
 * Strict on purpose of the result: "true" or 1 reads as false, so only a real `true` switches an
 * entry on.
 */
const isOn: Reader = (value) => value === true;

/** A lone value counts as a list of one: dropping it would turn a scope into none, which means this machine. */
const texts: Reader = (value) => {
  if (value === undefined || value === null) return undefined;
  // "web" becomes ["web"]; a null inside a list becomes an empty text, so the other entries keep
  // their positions.
  return Array.isArray(value) ? keepIfEqual(value, value.map(requiredText)) : [text(value)];
};

function record(members: Record<string, Reader>): Reader {
  const readers = Object.entries(members);
  return (value) => {
    if (!isPlainObject(value)) return undefined;
    let copy: PlainObject | undefined;
    for (const [name, read] of readers) {
      const member = read(value[name]);
      // Holds too for an absent member that reads as undefined, so no empty key is added. A null
      // that reads as undefined differs, and is deleted below.
      if (member === value[name]) continue;
      // The first change makes the copy, so the stored object, which may be frozen, is never
      // written to. The spread carries along members that have no reader.
      copy ??= { ...value };
      if (member === undefined) delete copy[name];
      else copy[name] = member;
    }
    return copy ?? value;
  };
}

const all = (reader: Reader, ...names: string[]) => Object.fromEntries(names.map((name) => [name, reader]));

/**
 * The readers are made from the value's own keys, so whatever names it has, each value ends up a
 * text.
 */
const textMap: Reader = (value) => record(all(requiredText, ...Object.keys(asRecord(value))))(value);

/**
 * What is no list becomes `fallback`, or is left out without one. The same fallback array is
 * handed out on every read, so callers must not change it in place.
 */
function records(members: Record<string, Reader>, fallback?: []): Reader {
  const read = record(members);
  return (value) =>
    Array.isArray(value) ? keepIfEqual(value, value.filter(isPlainObject).map(read)) : fallback;
}

function keepIfEqual(stored: unknown[], read: unknown[]): unknown[] {
  // `map` and `filter` make a new array even when no entry changed; without this comparison every
  // list would look repaired and each level above would be copied.
  const isEqual = stored.length === read.length && read.every((entry, index) => entry === stored[index]);
  return isEqual ? stored : read;
}

const NAMED = all(requiredText, 'id', 'name');
const SCOPE = { groupId: text, tags: texts, targets: texts };
const COMMAND = all(text, 'command', 'scriptId');
const STAMPS = { lastRunAt: text, lastFailure: record(all(requiredText, 'at', 'reason')) };

/**
 * `record({})` checks only that the template values form a plain object and leaves their types
 * alone.
 */
const STEP = {
  ...COMMAND,
  id: requiredText,
  ...all(text, 'name', 'when', 'templateId', 'templateTargetPath', 'playbookId', 'healthUrl'),
  ...all(number, 'waitSeconds', 'timeoutSeconds', 'retryAttempts', 'retryDelaySeconds'),
  ...all(number, 'healthExpectStatus', 'healthTimeoutSeconds', 'healthIntervalSeconds'),
  templateValues: record({}),
  env: textMap,
  dependsOn: texts,
  validate: record({ ...COMMAND, expect: requiredText }),
  rollback: record(COMMAND),
  desiredState: record(all(requiredText, 'command', 'expect')),
  captureVar: record(all(requiredText, 'name', 'pattern')),
};

/**
 * Lists with `[]` are there even when nothing was stored; `triggers` has no fallback and stays
 * absent.
 */
const readBlock = record({
  groups: records(NAMED, []),
  deviceMemory: records({ host: requiredText, incidents: records(all(requiredText, 'at', 'summary')) }, []),
  scripts: records({ ...NAMED, command: requiredText }, []),
  scheduledTasks: records(
    {
      ...NAMED,
      ...SCOPE,
      ...COMMAND,
      ...STAMPS,
      cron: requiredText,
      enabled: isOn,
      ...all(text, 'timezone', 'pausedUntil', 'playbookId', 'onSuccess', 'onFailure'),
      ...all(number, 'maxConcurrent', 'retryAttempts', 'retryDelaySeconds', 'alertAfterFailures'),
    },
    [],
  ),
  templates: records(
    {
      ...NAMED,
      body: requiredText,
      variables: records({ name: requiredText }),
      versions: records(all(requiredText, 'at', 'rendered')),
    },
    [],
  ),
  playbooks: records(
    {
      ...NAMED,
      ...SCOPE,
      ...STAMPS,
      steps: records(STEP, []),
      params: records({ name: requiredText, defaultValue: text }),
      ...all(number, 'maxParallelTargets', 'maxParallelSteps', 'maxRuntimeMinutes'),
      ...all(number, 'defaultStepTimeoutSeconds', 'defaultStepRetryAttempts'),
    },
    [],
  ),
  triggers: records({
    ...NAMED,
    enabled: isOn,
    playbookId: requiredText,
    scopeHosts: texts,
    ...all(text, 'match', 'metric', 'cron', 'timezone'),
    ...all(number, 'value', 'cooldownSeconds', 'fireCount', 'lastFiredAt'),
  }),
});

/** Only a frozen block is sure to read the same next time. */
const readFrozenBlocks = new WeakMap<object, AutomationBlock>();

/**
 * The catalogue as its types promise it, whatever a client has stored there. Sound records and lists come back
 * themselves; entries that are no records are left out, and a member of the wrong type is converted or dropped.
 */
export function readAutomationBlock(stored: unknown): AutomationBlock {
  const entry = asRecord(stored);
  const block = readFrozenBlocks.get(entry) ?? (readBlock(entry) as AutomationBlock);
  // An unfrozen entry is read anew on each call, since it may have changed meanwhile.
  if (Object.isFrozen(entry)) readFrozenBlocks.set(entry, block);
  return block;
}
