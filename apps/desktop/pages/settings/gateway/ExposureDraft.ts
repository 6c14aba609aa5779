import { parseIpv4Range } from '@tovrel/shared/gateway/parseIpv4Range.ts';
import type { GatewayAccessMode } from '@tovrel/shared/settings/settings.ts';
import { makeAutoObservable, reaction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';

/** What is being typed about the gateway's exposure. "Custom" cannot be in force before it has a range. */
export class ExposureDraft {
  awaitsRanges = false;
  private typedRanges: string | null = null;
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, {}, STORE_OPTIONS);
    reaction(
      () => this.storedAccess,
      () => {
        this.awaitsRanges = false;
      },
    );
    reaction(
      () => this.storedRanges,
      () => {
        this.typedRanges = null;
      },
    );
  }

  get storedAccess(): GatewayAccessMode {
    return this.#store.settings?.gateway.ws.access ?? 'localhost';
  }

  get storedRanges(): string {
    return this.#store.settings?.gateway.ws.allowedCidrs?.join('\n') ?? '';
  }

  get showsRanges(): boolean {
    return this.awaitsRanges || this.storedAccess === 'custom';
  }

  get ranges(): string {
    return this.typedRanges ?? this.storedRanges;
  }

  /** Those of the stored ranges that admit nobody; none while others are being typed. */
  get unreadableRanges(): string[] {
    if (this.typedRanges !== null) return [];
    return this.#store.settings?.gateway.ws.allowedCidrs?.filter((range) => !parseIpv4Range(range)) ?? [];
  }

  chooseAccess(access: GatewayAccessMode): void {
    this.awaitsRanges = access === 'custom' && this.storedRanges.trim() === '';
    if (!this.awaitsRanges) void this.#store.setWsGatewayAccess(access);
  }

  editRanges(text: string): void {
    this.typedRanges = text;
  }

  /** The store takes the ranges at once, or refuses a text without any: either way it holds what is to be shown. */
  applyRanges(): void {
    const store = this.#store;
    const apply = this.awaitsRanges ? store.setWsGatewayCustomCidrs : store.setWsGatewayCidrs;
    if (this.typedRanges !== null) void apply(this.typedRanges);
    this.awaitsRanges = false;
    this.typedRanges = null;
  }
}
