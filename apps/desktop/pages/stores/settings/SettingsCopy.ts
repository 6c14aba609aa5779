import { STALE_WRITE, writeBasis } from '@tovrel/shared/desktop/writeBasis.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { UiSettings } from '@tovrel/shared/settings/uiSettings.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { computed, makeAutoObservable, observableRef, runInAction } from 'mobx';
import type { I18nStore } from '../../shell/i18n/I18nStore.ts';
import { toastStore } from '../../shell/state/toastStore.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';

/** Each refusal means that another writer got through, so this many are a storm rather than bad luck. */
const MAX_EDIT_ATTEMPTS = 10;

/** The host's two documents as one; they share no key. The UI's keys are missing only after a failed start. */
export type CombinedSettings = BackendSettings & Partial<UiSettings>;

/** Some entries of a document, and of an entry that is a block some members; each member comes whole. */
export type BlockPatch<Document> = {
  [Key in keyof Document]?: NonNullable<Document[Key]> extends unknown[]
    ? Document[Key]
    : Partial<Document[Key]>;
};

/** What to change, given the settings as they stand. It is asked again whenever they change under it. */
export type SettingsEdit<Document = CombinedSettings> = (settings: CombinedSettings) => BlockPatch<Document>;

/**
 * The window's copy of the settings, and the one road by which it writes them. The copy is what the host is known
 * to hold with the writes under way laid over it. So a change shows at once, a push cannot take it back, and a
 * write that fails simply drops out: the previous value returns, whatever else was changed meanwhile.
 */
export class SettingsCopy {
  private stored: CombinedSettings | null = null;
  private underWay: readonly SettingsEdit[] = [];
  /** Writes and whole reads take turns, so that no read can bring back what a write has just changed. */
  readonly #turns = new TurnQueue();
  readonly #i18n: I18nStore;

  constructor(i18n: I18nStore) {
    this.#i18n = i18n;
    makeAutoObservable<this, 'stored' | 'underWay'>(
      this,
      { stored: observableRef, underWay: observableRef, settings: computed({ keepAlive: true }) },
      STORE_OPTIONS,
    );
  }

  /** A plain value that is replaced at every change; null until the host has been read. */
  get settings(): CombinedSettings | null {
    return this.stored && this.underWay.reduce(edited, this.stored);
  }

  get isWriting(): boolean {
    return this.underWay.length > 0;
  }

  /** Reads both documents and changes nothing here. */
  async fetchCombinedSettings(): Promise<BackendSettings & UiSettings> {
    const [backend, ui] = await Promise.all([korvash.settings.get(), korvash.uiSettings.get()]);
    return { ...backend, ...ui };
  }

  install(settings: CombinedSettings): void {
    this.stored = settings;
  }

  reread(): Promise<void> {
    return this.#turns.run(async () => this.install(await this.fetchCombinedSettings()));
  }

  applyUiSettingsUpdate(document: UiSettings): void {
    this.stored &&= { ...this.stored, ...document };
  }

  applyBackendSettingsUpdate(document: BackendSettings): void {
    this.stored = { ...this.stored, ...document };
  }

  /** Notes something that the host holds already. */
  note(edit: SettingsEdit): void {
    this.stored &&= edited(this.stored, edit);
  }

  writeBackend(patch: BlockPatch<BackendSettings>): Promise<void> {
    return this.write(
      () => patch,
      () => korvash.settings.set(patch),
    );
  }

  writeUi(patch: BlockPatch<UiSettings>): Promise<void> {
    return this.write(
      () => patch,
      () => korvash.uiSettings.set(patch),
    );
  }

  /**
   * Changes lists that other windows and the agent change too. A list travels whole, so the edit is made on the
   * document as the host has it right before the write, never on this window's older copy; that document is the answer.
   * When another writer gets in between the read and the write, the host refuses, and the edit is made again.
   */
  editBackend(edit: SettingsEdit<BackendSettings>): Promise<BackendSettings> {
    return this.write(edit, async () => {
      for (let attempt = 1; ; attempt++) {
        const current = await korvash.settings.get();
        if (this.stored) this.applyBackendSettingsUpdate(current);
        const patch = edit(current);
        try {
          await korvash.settings.set(patch, writeBasis(current, patch));
          return current;
        } catch (error) {
          if (messageOf(error) !== STALE_WRITE || attempt === MAX_EDIT_ATTEMPTS) throw error;
        }
      }
    });
  }

  /** Shows the edit at once and sends it in its turn. A failure takes the edit back, tells the user and rejects. */
  write<Answer>(edit: SettingsEdit, send: () => Promise<Answer>): Promise<Answer> {
    this.underWay = [...this.underWay, edit];
    const settle = (wasStored: boolean) =>
      runInAction(() => {
        this.underWay = this.underWay.filter((other) => other !== edit);
        if (wasStored) this.note(edit);
      });
    return this.reportingFailure(
      this.#turns.run(async () => {
        try {
          const answer = await send();
          settle(true);
          return answer;
        } catch (error) {
          settle(false);
          throw error;
        }
      }),
    );
  }

  /** The same promise, whose failure the user sees as a toast. So a caller need not catch it, but can. */
  reportingFailure<Result>(saving: Promise<Result>): Promise<Result> {
    saving.catch((error: unknown) => {
      const { saveFailed, couldNotSave } = this.#i18n.t.common;
      toastStore.push({ kind: 'danger', title: saveFailed, message: messageOf(error) || couldNotSave });
    });
    return saving;
  }
}

function edited(settings: CombinedSettings, edit: SettingsEdit): CombinedSettings {
  const before = asRecord(settings);
  const entries = Object.entries(edit(settings)).map(([key, value]) => [
    key,
    isPlainObject(value) ? { ...asRecord(before[key]), ...value } : value,
  ]);
  return { ...settings, ...Object.fromEntries(entries) };
}
