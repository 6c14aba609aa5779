import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';

/** The making of an access token, from its name to the one time that its text is shown. */
export class AccessTokenForm {
  name = '';
  error = '';
  isBusy = false;
  /** The only copy of the clear token; the host keeps a hash. */
  createdAccessToken: string | null = null;
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  setName(name: string): void {
    this.name = name;
  }

  async create(): Promise<void> {
    const name = this.name.trim();
    this.error = name ? '' : this.#store.i18n.t.settings.accessTokenNameRequired;
    if (!name) return;
    this.isBusy = true;
    const outcome = await this.#store.createAccessToken(name).then(
      ({ token }) => ({ createdAccessToken: token, name: '' }),
      (error: unknown) => ({ error: messageOf(error) }),
    );
    runInAction(() => Object.assign(this, outcome, { isBusy: false }));
  }

  forgetToken(): void {
    this.createdAccessToken = null;
  }
}
