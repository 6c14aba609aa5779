/*
 * Turns loosely typed stored data into well-formed agent setting slots, replacing unusable values
 * or dropping whole entries. `normalizeAgentSettingState` passes each entry to `normalizeProfile`,
 * which checks slot number, snapshot and id; the snapshot normalizer in turn hands its sections to
 * the smaller helpers. No state is kept between calls.
 */
import {
  COMMAND_POLICY_LIST_NAMES,
  type CommandPolicyLists,
  normalizeCommandPolicyMode,
} from '../tools/commandPolicy.ts';
import { asFiniteNumber, trimmedText } from '../util/looseJson.ts';
import { asRecord, isPlainObject } from '../util/plainObject.ts';
import type {
  AgentSettingProfile,
  AgentSettingSlotNumber,
  AgentSettingSnapshot,
  AgentSettingState,
  ExperimentalFlags,
} from './settings.ts';

/** The order in which a free slot is sought. */
export const AGENT_SETTING_SLOT_NUMBERS = [1, 2, 3, 4, 5] as const;
/** @public */
export const MAX_AGENT_SETTING_PROFILES = AGENT_SETTING_SLOT_NUMBERS.length;
/**
 * Stamped on every normalized snapshot, whatever version was stored: 9 becomes 1.
 */
export const AGENT_SETTING_SNAPSHOT_VERSION = 1;

/** What a stored slot takes over when it lacks a value of its own. */
export interface AgentSettingDefaults {
  recursionLimit: number;
  experimental: ExperimentalFlags;
}

/**
 * Stored ids are compared with this text, so a new format would cause existing profiles to be
 * dropped.
 */
export function getAgentSettingProfileId(slotNumber: AgentSettingSlotNumber): string {
  return `agent-setting-slot-${slotNumber}`;
}

/** The id when `value` names one of the slots, with or without blanks around it. */
export function normalizeAgentSettingProfileId(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const id = value.trim();
  return AGENT_SETTING_SLOT_NUMBERS.some((slot) => getAgentSettingProfileId(slot) === id) ? id : null;
}

export function normalizeAgentSettingSlotNumber(value: unknown): AgentSettingSlotNumber | null {
  // Strict equality without conversion: the text '1', 2.5 and 6 all give null.
  return AGENT_SETTING_SLOT_NUMBERS.find((slot) => slot === value) ?? null;
}

export function normalizeBooleanMap(value: unknown): Record<string, boolean> {
  const switches = Object.entries(asRecord(value))
    .map(([name, on]) => [name.trim(), on] as const)
    .filter((entry): entry is [string, boolean] => entry[0] !== '' && typeof entry[1] === 'boolean');
  // When two names are equal after trimming, the later entry wins.
  return Object.fromEntries(switches);
}

export function normalizeAgentSettingCommandPolicyLists(value: unknown): CommandPolicyLists {
  const lists = asRecord(value);
  const normalized: CommandPolicyLists = { allowlist: [], denylist: [], asklist: [] };
  for (const name of COMMAND_POLICY_LIST_NAMES) {
    const rules = Array.isArray(lists[name]) ? lists[name] : [];
    // `?? ''` turns null into blank text that the filter drops; otherwise it would become the rule
    // "null". Numbers become text, 7 giving '7'.
    const texts = rules.map((rule) => String(rule ?? '').trim()).filter((rule) => rule !== '');
    // Duplicates are removed after trimming, so ' a ' and 'a' leave one rule.
    normalized[name] = [...new Set(texts)].sort((a, b) => a.localeCompare(b));
  }
  return normalized;
}

export function normalizeExperimentalFlags(value: unknown, defaults: ExperimentalFlags): ExperimentalFlags {
  const stored = asRecord(value);
  const flag = (name: keyof ExperimentalFlags): boolean => {
    const on = stored[name];
    return typeof on === 'boolean' ? on : defaults[name];
  };
  // Flags are named one by one, so unknown stored members are left out and a new flag needs a line
  // here.
  return {
    runtimeThinkingCorrectionEnabled: flag('runtimeThinkingCorrectionEnabled'),
    taskFinishGuardEnabled: flag('taskFinishGuardEnabled'),
    firstTurnThinkingModelEnabled: flag('firstTurnThinkingModelEnabled'),
    execCommandActionModelEnabled: flag('execCommandActionModelEnabled'),
    writeStdinActionModelEnabled: flag('writeStdinActionModelEnabled'),
  };
}

/**
 * Null only when `value` is no plain object. An empty object yields a full snapshot built from
 * defaults, so a slot with `snapshot: {}` is kept.
 */
export function normalizeAgentSettingSnapshot(
  value: unknown,
  defaults: AgentSettingDefaults,
): AgentSettingSnapshot | null {
  if (!isPlainObject(value)) return null;
  const [security, tools, memory, workflow, model] = [
    asRecord(value.security),
    asRecord(value.tools),
    asRecord(value.memory),
    asRecord(value.workflow),
    asRecord(value.model),
  ];
  // A blank name is falsy, so the spread below adds no member instead of an empty one.
  const activeProfileName = trimmedText(model.activeProfileName);
  return {
    version: AGENT_SETTING_SNAPSHOT_VERSION,
    security: {
      commandPolicyMode: normalizeCommandPolicyMode(security.commandPolicyMode),
      commandPolicyLists: normalizeAgentSettingCommandPolicyLists(security.commandPolicyLists),
    },
    tools: { builtIn: normalizeBooleanMap(tools.builtIn), mcp: normalizeBooleanMap(tools.mcp) },
    skills: normalizeBooleanMap(value.skills),
    memory: { enabled: memory.enabled !== false },
    workflow: {
      recursionLimit: normalizeStepLimit(workflow.recursionLimit, defaults.recursionLimit),
      experimental: normalizeExperimentalFlags(workflow.experimental, defaults.experimental),
    },
    model: {
      activeProfileId: trimmedText(model.activeProfileId),
      ...(activeProfileName && { activeProfileName }),
    },
  };
}

/** The slots as they may stand in the document: one valid profile a slot, in slot order; `now` dates the undated. */
export function normalizeAgentSettingState(
  value: unknown,
  defaults: AgentSettingDefaults,
  now: number = Date.now(),
): AgentSettingState {
  const { profiles: entries, activeProfileId } = asRecord(value);
  const kept = new Map<AgentSettingSlotNumber, AgentSettingProfile>();
  for (const entry of Array.isArray(entries) ? entries : []) {
    const profile = normalizeProfile(entry, defaults, now);
    // The first valid entry wins. Only normalized profiles claim a slot, so a broken entry for
    // slot 2 does not block a good one after it.
    if (profile && !kept.has(profile.slotNumber)) kept.set(profile.slotNumber, profile);
  }
  const profiles = sortAgentSettingProfiles([...kept.values()]);
  const activeId = normalizeAgentSettingProfileId(activeProfileId);
  // The active id must belong to a profile that was kept, not just name one of the slots.
  return { profiles, activeProfileId: profiles.some(({ id }) => id === activeId) ? activeId : null };
}

export function sortAgentSettingProfiles(profiles: readonly AgentSettingProfile[]): AgentSettingProfile[] {
  return profiles.toSorted((a, b) => a.slotNumber - b.slotNumber);
}

/**
 * With slots 1 and 3 taken it gives 2; null means that all five are taken.
 */
export function getFirstAvailableAgentSettingSlotNumber(
  profiles: readonly AgentSettingProfile[],
): AgentSettingSlotNumber | null {
  return AGENT_SETTING_SLOT_NUMBERS.find((slot) => !profiles.some((p) => p.slotNumber === slot)) ?? null;
}

function normalizeProfile(
  entry: unknown,
  defaults: AgentSettingDefaults,
  now: number,
): AgentSettingProfile | null {
  if (!isPlainObject(entry)) return null;
  const slotNumber = normalizeAgentSettingSlotNumber(entry.slotNumber);
  if (slotNumber === null) return null;
  const id = getAgentSettingProfileId(slotNumber);
  const snapshot = normalizeAgentSettingSnapshot(entry.snapshot, defaults);
  // The stored id must agree with the slot number: an entry for slot 2 with the id of slot 1 is
  // dropped, not repaired.
  if (normalizeAgentSettingProfileId(entry.id) !== id || !snapshot) return null;
  return {
    id,
    slotNumber,
    createdAt: asFiniteNumber(entry.createdAt) ?? now,
    updatedAt: asFiniteNumber(entry.updatedAt) ?? now,
    snapshot,
  };
}

function normalizeStepLimit(value: unknown, fallback: number): number {
  // Numeric text is accepted and rounded down: '150.7' gives 150. Types other than text and number
  // count as 0 and so take the fallback, as does '0.5'.
  const limit = typeof value === 'string' || typeof value === 'number' ? Math.floor(Number(value)) : 0;
  return Number.isFinite(limit) && limit > 0 ? limit : Math.max(1, Math.floor(fallback));
}
