import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { describeUnknownMode } from '@tovrel/shared/tools/commandPolicy.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { parseJsonObject } from '../../util/disk/parseJsonFile.ts';
import { SecretMembers } from '../security/SecretMembers.ts';
import type { SecretProtector } from '../security/SecretProtector.ts';
import { deepMerge } from './deepMerge.ts';
import { UNREADABLE_SETTINGS } from './defaultSettings.ts';
import { findLostBlocks } from './findLostBlocks.ts';
import { frozenCopy } from './frozenCopy.ts';
import { migrateBackendSettings } from './migrateBackendSettings.ts';
import { SETTINGS_SECRETS } from './settingsSecrets.ts';

const log = logger('SettingsStore');

/** Where a host keeps the text of its settings document. */
export interface SettingsStorage {
  /** The stored text, or undefined when there is none yet. */
  read(): string | undefined;
  write(text: string): void;
  /** Keeps what stands there where no write reaches it, and fails when it cannot. `failure` has kept it from being read. */
  setAside(failure?: unknown): void;
}

export type SettingsListener = (settings: BackendSettings) => void;

/**
 * Holds the settings document of a host. Every version of it is normalised, frozen and on disk, with its secrets
 * protected, before the listeners hear of it.
 */
export class SettingsStore {
  readonly #storage: SettingsStorage;
  readonly #protector: SecretProtector;
  readonly #seed: () => SettingsPatch;
  readonly #willChange = new Listeners<[BackendSettings]>(reportListener);
  readonly #didChange = new Listeners<[BackendSettings]>(reportListener);
  #secrets: SecretMembers;
  #held: BackendSettings;

  /** The seed lies under the document: it shows only where the document has nothing of its own. */
  constructor(storage: SettingsStorage, protector: SecretProtector, seed: () => SettingsPatch = () => ({})) {
    this.#storage = storage;
    this.#protector = protector;
    this.#seed = seed;
    this.#secrets = new SecretMembers(protector, SETTINGS_SECRETS);
    this.#held = this.#normalize({});
    this.#load();
  }

  /** The held document itself, which nobody can change in place. */
  getSettings(): BackendSettings {
    return this.#held;
  }

  /** Lets what somebody has written into the storage by hand count, where that can be; answers whether there was any. */
  takeUpEdits(): boolean {
    return false;
  }

  /** Fails when the document cannot be written; the change does not count then. */
  setSettings(patch: SettingsPatch, write = (text: string) => this.#storage.write(text)): void {
    // Part of a settings file, such as another machine's catalogue, holds its secrets in their stored form.
    const readable = new SecretMembers(this.#protector, SETTINGS_SECRETS).reveal(patch);
    const changed = this.#normalize(applyPatch(this.#held, readable));
    this.#willChange.notify(changed);
    write(this.#serialize(changed, this.#secrets));
    this.#held = changed;
    this.#didChange.notify(this.#held);
  }

  /** Puts another stored document, as a backup or an export holds it, in the place of this one. */
  replaceDocument(text: string): void {
    const secrets = new SecretMembers(this.#protector, SETTINGS_SECRETS);
    const document = this.#adopt(text, secrets);
    this.#storage.write(this.#serialize(document, secrets));
    this.#secrets = secrets;
    this.#held = document;
    this.#didChange.notify(this.#held);
  }

  /** Puts in force what somebody has written into the storage by hand; fails, and changes nothing, when it cannot be read. */
  protected reload(): void {
    const stored = this.#storage.read();
    if (stored === undefined) return;
    const secrets = new SecretMembers(this.#protector, SETTINGS_SECRETS);
    this.#held = this.#adopt(stored, secrets);
    this.#secrets = secrets;
    log.attempt('Writing the settings', undefined, () => this.#writeBack(stored));
    this.#didChange.notify(this.#held);
  }

  /** Calls the listener with the next document before each change, while storage still holds the former document. */
  onWillChange(listener: SettingsListener): () => void {
    return this.#willChange.add(listener);
  }

  onDidChange(listener: SettingsListener): () => void {
    return this.#didChange.add(listener);
  }

  #load(): void {
    let stored: string | undefined;
    try {
      stored = this.#storage.read();
      if (stored !== undefined) this.#held = this.#adopt(stored, this.#secrets);
    } catch (error) {
      this.#storage.setAside(error);
      this.#held = this.#normalize(UNREADABLE_SETTINGS);
      log.warn('The command policy mode is "safe" now: the agent runs only what your rules allow.');
      stored = undefined;
    }
    // A document that can only be read still opens.
    log.attempt('Writing the settings', undefined, () => this.#writeBack(stored));
  }

  /** Stores the document in the form of this version, unless it stands there so already. */
  #writeBack(stored: string | undefined): void {
    const text = this.#serialize(this.#held, this.#secrets);
    if (text === stored) return;
    const document = stored === undefined ? {} : parseJsonObject(stored);
    const unknownMode = describeUnknownMode(document.commandPolicyMode);
    if (unknownMode) log.warn(unknownMode);
    const lost = findLostBlocks(document, JSON.parse(text));
    if (lost.length > 0) {
      log.warn(`This version cannot use all of the settings (${lost.join(', ')}).`);
      this.#storage.setAside();
    }
    this.#storage.write(text);
  }

  #adopt(text: string, secrets: SecretMembers): BackendSettings {
    return this.#normalize(withoutEmptyModels(secrets.reveal(parseJsonObject(text))));
  }

  #normalize(document: unknown): BackendSettings {
    return frozenCopy(migrateBackendSettings(deepMerge<unknown>(this.#seed(), document)));
  }

  #serialize(document: BackendSettings, secrets: SecretMembers): string {
    return JSON.stringify(secrets.protect(document), null, 2);
  }
}

/**
 * Merges the patch. A price table and a panel tree come whole: a model that the one no longer names has no price any
 * more, and a panel that the other no longer names is closed.
 */
function applyPatch(settings: BackendSettings, patch: SettingsPatch): BackendSettings {
  const { cost, layout } = asRecord(patch);
  const base = { ...settings };
  if (asRecord(cost).modelPrices !== undefined) base.cost = { ...base.cost, modelPrices: {} };
  if (asRecord(layout).v2 !== undefined) base.layout = { ...base.layout, v2: {} };
  return deepMerge(base, patch);
}

/** A document that names no model yet leaves the first one to the seed. */
function withoutEmptyModels(document: PlainObject): PlainObject {
  const { models, ...rest } = document;
  const { items, profiles } = asRecord(models);
  return [items, profiles].every((list) => Array.isArray(list) && list.length === 0) ? rest : document;
}

/** A listener's failure is its own; neither the change nor the other listeners depend on it. */
function reportListener(error: unknown): void {
  log.warn('A listener failed:', error);
}
