import type { WsGatewayConfig } from '@tovrel/shared/desktop/settings.ts';
import type { MobileWebStatus } from '@tovrel/shared/desktop/system.ts';
import type { AccessTokenSummary, CreatedAccessToken } from '@tovrel/shared/gateway/accessTokens.ts';
import type { GatewayAccessMode } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settings/settingsDefaults.ts';
import { isPort } from '@tovrel/shared/util/isPort.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { log, orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { removeById } from './entryLists.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** Who may reach this installation from outside its windows: the gateway, its tokens, the mobile web server. */
export class RemoteAccess {
  /** Newest first. A token's text is never kept. */
  accessTokens: readonly AccessTokenSummary[] = [];
  mobileWebStatus: MobileWebStatus = { running: false };
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  async loadAccessTokens(): Promise<void> {
    const tokens = await orLogged('Failed to load access tokens', () => korvash.accessTokens.list());
    if (tokens) this.#setTokens(tokens.toSorted((a, b) => b.createdAt - a.createdAt));
  }

  /** The answer is the only place where the token's text ever appears. */
  async createAccessToken(name: string): Promise<CreatedAccessToken> {
    const created = await korvash.accessTokens.create(name);
    const { token: _text, ...summary } = created;
    this.#setTokens([summary, ...removeById(this.accessTokens, summary.id)]);
    return created;
  }

  async deleteAccessToken(id: string): Promise<boolean> {
    const deleted = await korvash.accessTokens.delete(id);
    if (deleted) this.#setTokens(removeById(this.accessTokens, id));
    return deleted;
  }

  setWsGatewayAccess(access: GatewayAccessMode): Promise<void> {
    return this.updateWsGatewaySettings({ ...this.#ws(), access });
  }

  /** Nothing happens for a number that is no port. */
  async setWsGatewayPort(typed: number): Promise<void> {
    const port = Math.floor(typed);
    if (isPort(port)) await this.updateWsGatewaySettings({ ...this.#ws(), port });
  }

  /** False, and no change, when that would leave the mode "custom" without a range. */
  setWsGatewayCidrs(text: string): Promise<boolean> {
    return this.#setRanges(this.#ws().access, text);
  }

  setWsGatewayCustomCidrs(text: string): Promise<boolean> {
    return this.#setRanges('custom', text);
  }

  parseWsGatewayCidrsInput(text: string): string[] {
    return text
      .split(/[\r\n,]/)
      .map((range) => range.trim())
      .filter(Boolean);
  }

  /** Never fails: when the host refuses, the old value comes back. */
  async updateWsGatewaySettings(wanted: WsGatewayConfig): Promise<void> {
    let ws = wanted;
    const send = async () => {
      ws = await korvash.settings.setWsGatewayConfig(wanted);
    };
    await orLogged('Failed to update websocket gateway settings', () =>
      this.#copy.write(() => ({ gateway: { ws } }), send),
    );
  }

  setMobileWebStatus(status: MobileWebStatus): void {
    this.mobileWebStatus = status;
  }

  async loadMobileWebStatus(): Promise<void> {
    await orLogged('Failed to load mobile web status', () =>
      korvash.mobileWeb.getStatus().then(this.setMobileWebStatus),
    );
  }

  /** Answers why the server did not start, or null when it runs. */
  async startMobileWeb(): Promise<string | null> {
    try {
      this.setMobileWebStatus(await korvash.mobileWeb.start());
      return null;
    } catch (error) {
      log.error('Failed to start mobile web server', error);
      return messageOf(error);
    }
  }

  async stopMobileWeb(): Promise<void> {
    await orLogged('Failed to stop mobile web server', async () => {
      await korvash.mobileWeb.stop();
      this.setMobileWebStatus({ running: false });
    });
  }

  /** Null leaves the choice to the system. The host refuses while the server runs. */
  async setMobileWebPort(port: number | null): Promise<void> {
    const send = () => korvash.mobileWeb.setPort(port);
    await orLogged('Failed to set mobile web port', () =>
      this.#copy.write(() => ({ gateway: { mobileWeb: { port } } }), send),
    );
  }

  async #setRanges(access: GatewayAccessMode, text: string): Promise<boolean> {
    const allowedCidrs = this.parseWsGatewayCidrsInput(text);
    if (access === 'custom' && allowedCidrs.length === 0) return false;
    await this.updateWsGatewaySettings({ ...this.#ws(), access, allowedCidrs });
    return true;
  }

  #ws(): WsGatewayConfig {
    return (
      this.#copy.settings?.gateway.ws ?? { access: 'localhost', port: DEFAULT_GATEWAY_PORT, allowedCidrs: [] }
    );
  }

  #setTokens(tokens: readonly AccessTokenSummary[]): void {
    runInAction(() => {
      this.accessTokens = tokens;
    });
  }
}
