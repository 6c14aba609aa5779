/*
 * Gives views a plain value for settings that may not have arrived yet, and turns a new value into
 * the smallest patch that holds it. Nothing is stored here: the getters read the shared settings
 * copy, so they follow whatever a write or an update does to it. Window preferences such as
 * display modes go out through writeUi, and what concerns the agent or the host through
 * writeBackend. A new setter has to pick the matching one.
 */
import { normalizeExperimentalFlags } from '@tovrel/shared/settings/agentSettingSlots.ts';
import type { ExperimentalFlags } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_EXPERIMENTAL_FLAGS } from '@tovrel/shared/settings/settingsDefaults.ts';
import {
  type ChatDisplayMode,
  DEFAULT_UI_SETTINGS,
  type PanelTabDisplayMode,
  type TerminalViewSettings,
} from '@tovrel/shared/settings/uiSettings.ts';
import type { CommandPolicyMode } from '@tovrel/shared/tools/commandPolicy.ts';
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** The settings that are one value or one block each: what a view reads of them, and their writers. */
export class Preferences {
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  get panelTabDisplayMode(): PanelTabDisplayMode {
    return this.#copy.settings?.panelTabs?.displayMode ?? DEFAULT_UI_SETTINGS.panelTabs.displayMode;
  }

  get chatDisplayMode(): ChatDisplayMode {
    return this.#copy.settings?.chat?.displayMode ?? DEFAULT_UI_SETTINGS.chat.displayMode;
  }

  get preventSleepWhileRunning(): boolean {
    // Compared with false and not tested for truth, so a missing value, or missing settings,
    // counts as on.
    return this.#copy.settings?.runtime?.preventSleepWhileRunning !== false;
  }

  /** The chosen profile while it exists, else the first one. */
  get commandDraftProfileId(): string {
    const chosen = this.#copy.settings?.commandDraft?.profileId.trim();
    const profiles = this.#copy.settings?.models.profiles ?? [];
    // With profiles p1 and p2, a stored " p2 " is trimmed and gives p2, while an id that matches
    // neither gives p1. Without profiles the answer is an empty text.
    return (profiles.find(({ id }) => id === chosen) ?? profiles[0])?.id ?? '';
  }

  setPanelTabDisplayMode(displayMode: PanelTabDisplayMode): Promise<void> {
    return this.#copy.writeUi({ panelTabs: { displayMode } });
  }

  setChatDisplayMode(displayMode: ChatDisplayMode): Promise<void> {
    return this.#copy.writeUi({ chat: { displayMode } });
  }

  setPreventSleepWhileRunning(preventSleepWhileRunning: boolean): Promise<void> {
    return this.#copy.writeUi({ runtime: { preventSleepWhileRunning } });
  }

  setCommandDraftProfileId(profileId: string): Promise<void> {
    return this.#copy.writeUi({ commandDraft: { profileId } });
  }

  setTerminalSettings(terminal: Partial<TerminalViewSettings>): Promise<void> {
    // Until the settings are there the change is dropped, and the promise still resolves.
    return this.#copy.settings ? this.#copy.writeUi({ terminal }) : Promise.resolve();
  }

  setCommandPolicyMode(commandPolicyMode: CommandPolicyMode): Promise<void> {
    return this.#copy.writeBackend({ commandPolicyMode });
  }

  setMemoryEnabled(enabled: boolean): Promise<void> {
    return this.#copy.writeBackend({ memory: { enabled } });
  }

  setRecursionLimit(recursionLimit: number): Promise<void> {
    return this.#copy.writeBackend({ recursionLimit });
  }

  setDebugMode(debugMode: boolean): Promise<void> {
    return this.#copy.writeBackend({ debugMode });
  }

  setSessionLoggingEnabled(enabled: boolean): Promise<void> {
    return this.#copy.writeBackend({ sessionLogging: { enabled } });
  }

  getExperimentalSettingsSnapshot(): ExperimentalFlags {
    // Goes through the normalizer with the defaults at hand, so callers can ask before the
    // settings have arrived.
    return normalizeExperimentalFlags(this.#copy.settings?.experimental, DEFAULT_EXPERIMENTAL_FLAGS);
  }

  updateExperimentalSettings(patch: Partial<ExperimentalFlags>): Promise<void> {
    // Sends the full set of flags and not just the patch. The patch is spread last so that its
    // values win over the present ones.
    return this.#copy.writeBackend({ experimental: { ...this.getExperimentalSettingsSnapshot(), ...patch } });
  }

  /** The writer of one switch. */
  experimentalSwitch(name: keyof ExperimentalFlags) {
    // The flags are read when the switch is used, not when this function is made, so a writer that
    // a view holds on to does not send old values.
    return (enabled: boolean) => this.updateExperimentalSettings({ [name]: enabled });
  }
}
