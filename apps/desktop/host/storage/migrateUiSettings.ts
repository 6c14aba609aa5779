/*
 * Turns a loosely typed document into complete UI settings. A stored document is cut down to the
 * known top-level keys, laid over the former combined one and then over the defaults, and at last
 * checked value by value. A bad value costs itself or its block, never the whole document, and
 * nothing here throws on purpose.
 */
import { deepMerge } from '@tovrel/backend/services/settings/deepMerge.ts';
import {
  CHAT_DISPLAY_MODES,
  DEFAULT_PANEL_TAB_DISPLAY_MODE,
  DEFAULT_UI_SETTINGS,
  PANEL_TAB_DISPLAY_MODE_VALUES,
  UI_SETTINGS_SCHEMA_VERSION,
  type UiSettings,
} from '@tovrel/shared/settings/uiSettings.ts';
import { MAX_SCROLLBACK } from '@tovrel/shared/terminals/scrollback.ts';
import { asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * The defaults have no monitorEnabledSources, so the key has to be named here or the filter would
 * drop it.
 */
const UI_KEYS = [...Object.keys(DEFAULT_UI_SETTINGS), 'monitorEnabledSources'];

/** The current document made of a stored one; the former combined settings show where that has nothing of its own. */
export function migrateUiSettings(raw: unknown, legacyRaw?: unknown): UiSettings {
  return normalizeUiSettings(deepMerge(pickUiSnapshot(legacyRaw), pickUiSnapshot(raw)));
}

/** The document's own members; whatever else a file or a patch carries is left behind. */
export function pickUiSnapshot(raw: unknown): PlainObject {
  return Object.fromEntries(Object.entries(asRecord(raw)).filter(([key]) => UI_KEYS.includes(key)));
}

/** Members that no type names pass within the blocks. */
export function normalizeUiSettings(settings: PlainObject): UiSettings {
  const defaults = DEFAULT_UI_SETTINGS;
  // A block stored as a string or as null can displace the default block in this merge. Merging
  // each block with its defaults once more brings the missing members back.
  const { monitorEnabledSources, ...merged } = deepMerge(defaults, settings);
  const terminal = deepMerge(defaults.terminal, merged.terminal);
  const panelTabs = deepMerge(defaults.panelTabs, merged.panelTabs);
  const commandDraft = deepMerge(defaults.commandDraft, merged.commandDraft);
  const chat = deepMerge(defaults.chat, merged.chat);
  const runtime = deepMerge(defaults.runtime, merged.runtime);
  // The repaired blocks follow the spread so that they win over the merged ones. An unknown
  // displayMode resets one member of panelTabs but the whole of chat. Sleep prevention ends with a
  // literal false alone: 'no' counts as true.
  return {
    ...merged,
    uiSchemaVersion: UI_SETTINGS_SCHEMA_VERSION,
    terminal: {
      ...terminal,
      fontSize: atLeast(6, terminal.fontSize) ?? defaults.terminal.fontSize,
      lineHeight: atLeast(1, terminal.lineHeight) ?? defaults.terminal.lineHeight,
      scrollback: Math.min(MAX_SCROLLBACK, atLeast(0, terminal.scrollback) ?? defaults.terminal.scrollback),
      commandDraftShortcut: asString(terminal.commandDraftShortcut) ?? defaults.terminal.commandDraftShortcut,
    },
    panelTabs: PANEL_TAB_DISPLAY_MODE_VALUES.includes(panelTabs.displayMode)
      ? panelTabs
      : { ...panelTabs, displayMode: DEFAULT_PANEL_TAB_DISPLAY_MODE },
    commandDraft: { ...commandDraft, profileId: asString(commandDraft.profileId) ?? '' },
    chat: CHAT_DISPLAY_MODES.includes(chat.displayMode) ? chat : defaults.chat,
    runtime: { ...runtime, preventSleepWhileRunning: runtime.preventSleepWhileRunning !== false },
    ...(Array.isArray(monitorEnabledSources) && { monitorEnabledSources }),
  };
}

/**
 * Undefined lets the caller fall back with ??, which keeps a valid 0: a scrollback of 0 stays 0,
 * while a fontSize of 5 or '12' gives way to the default.
 */
function atLeast(minimum: number, value: unknown): number | undefined {
  return typeof value === 'number' && value >= minimum ? value : undefined;
}
