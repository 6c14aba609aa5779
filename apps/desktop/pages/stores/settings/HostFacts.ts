import type {
  EditedFileName,
  GatewayInForce,
  InForce,
  UnreadableFile,
} from '@tovrel/shared/settings/inForce.ts';
import { makeAutoObservable, observableRef } from 'mobx';
import type { I18nStore } from '../../shell/i18n/I18nStore.ts';
import { toastStore } from '../../shell/state/toastStore.ts';
import { orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';

/** What the host applies, as it says itself. A file that it cannot read is told of once, until it is mended. */
export class HostFacts {
  unreadableFiles: InForce['unreadable'] = {};
  /** Null until the host has been asked. */
  gatewayInForce: GatewayInForce | null = null;
  readonly #i18n: I18nStore;
  readonly #isMainWindow: boolean;
  readonly #toastIds = new Map<EditedFileName, string>();

  constructor(i18n: I18nStore, isMainWindow: boolean) {
    this.#i18n = i18n;
    this.#isMainWindow = isMainWindow;
    makeAutoObservable(
      this,
      { unreadableFiles: observableRef, gatewayInForce: observableRef },
      STORE_OPTIONS,
    );
  }

  apply({ unreadable, gateway }: InForce): void {
    const before = this.unreadableFiles;
    this.unreadableFiles = unreadable;
    this.gatewayInForce = gateway;
    for (const name of new Set([...keysOf(before), ...keysOf(unreadable)])) {
      if (before[name]?.reason === unreadable[name]?.reason) continue;
      this.#withdraw(name);
      if (this.#isMainWindow) this.#tell(name);
    }
  }

  async load(): Promise<void> {
    await orLogged('Failed to load what is in force', () => korvash.settings.getInForce().then(this.apply));
  }

  /** Has a file read anew because the user wants it: what is still wrong with it is told once more. */
  async rereadFile(name: EditedFileName, read: () => Promise<unknown>): Promise<void> {
    const [reading] = await Promise.allSettled([read()]);
    await this.load();
    this.#withdraw(name);
    if (this.unreadableFiles[name]) this.#tell(name);
    else if (reading.status === 'rejected') throw reading.reason;
  }

  /** What is wrong with the file, and what counts in its place. */
  describe(name: EditedFileName): string | null {
    const file = this.unreadableFiles[name];
    if (!file) return null;
    const { unreadableFile, inPlaceOf } = this.#i18n.t.settings;
    return `${unreadableFile(file.path, file.reason.replace(/\.$/, ''))} ${inPlaceOf[consequenceOf(name, file)]}`;
  }

  #tell(name: EditedFileName): void {
    const message = this.describe(name);
    if (message) this.#toastIds.set(name, toastStore.push({ kind: 'danger', message, duration: 0 }));
  }

  #withdraw(name: EditedFileName): void {
    toastStore.dismiss(this.#toastIds.get(name) ?? '');
    this.#toastIds.delete(name);
  }
}

function consequenceOf(name: EditedFileName, { keepsFormer }: UnreadableFile) {
  return name === 'commandPolicy' && keepsFormer ? 'formerRules' : name;
}

function keysOf(files: InForce['unreadable']): EditedFileName[] {
  return Object.keys(files) as EditedFileName[];
}
