/*
 * Types the channels on which a page asks the desktop host about settings, access tokens,
 * interface settings, model probes and themes. `SettingsRequests` gives the arguments and the
 * answer by channel, and `SettingsPushes` the payload of what arrives unasked. `SETTINGS_GROUPS`,
 * the one value here that exists at run time, sorts channel names into areas under short member
 * names. A new call therefore needs its signature in the interface and its name in the groups,
 * spelled alike.
 */
import type { AccessTokenSummary, CreatedAccessToken } from '../gateway/accessTokens.ts';
import type { InForce } from '../settings/inForce.ts';
import type {
  BackendSettings,
  GatewayAccessMode,
  GatewaySettings,
  ModelCapabilityRecord,
  ModelItem,
  SettingsPatch,
} from '../settings/settings.ts';
import type { UiSettings, UiSettingsPatch } from '../settings/uiSettings.ts';
import type { TerminalScheme } from '../themes/themes.ts';
import type { CommandPolicyListName, CommandPolicyLists } from '../tools/commandPolicy.ts';

/**
 * Taken from the `ws` block by index, so a change to that block reaches the gateway requests below
 * without an edit here.
 */
export type WsGatewayConfig = GatewaySettings['ws'];

/**
 * `Required` works on the top level alone: `layout` must be there, while what is optional inside
 * it stays so.
 */
export type SyncSettingsPatch = Required<Pick<SettingsPatch, 'layout'>>;

/**
 * Return types are the bare answers, without a promise. `settings:setSync` returns its failure as
 * a value, so its caller has to look at `ok`. The basis for `settings:set` covers just the members
 * that the patch names: for a patch of `layout.v2`, a change to another block does not make it
 * stale.
 */
export interface SettingsRequests {
  'settings:get'(): BackendSettings;
  /**
   * A write that fails changes nothing. A `layout.v2` replaces the stored tree whole. With the `writeBasis` of the
   * document that the patch was made from, it fails with `STALE_WRITE` when what it replaces has changed since.
   */
  'settings:set'(patch: SettingsPatch, basis?: number): void;
  'settings:setSync'(patch: SyncSettingsPatch): { ok: true } | { ok: false; error: string };
  'settings:getInForce'(): InForce;
  /** What was wrong with the settings files at this start, as sentences for the user; each is answered once. */
  'settings:takeNotices'(): string[];
  'settings:setWsGatewayAccess'(access: GatewayAccessMode): WsGatewayConfig;
  'settings:setWsGatewayConfig'(ws: WsGatewayConfig): WsGatewayConfig;
  'settings:openCommandPolicyFile'(): void;
  'settings:getCommandPolicyLists'(): CommandPolicyLists;
  'settings:addCommandPolicyRule'(listName: CommandPolicyListName, rule: string): CommandPolicyLists;
  'settings:deleteCommandPolicyRule'(listName: CommandPolicyListName, rule: string): CommandPolicyLists;
  'access-tokens:list'(): AccessTokenSummary[];
  'access-tokens:create'(name: string): CreatedAccessToken;
  'access-tokens:delete'(id: string): boolean;
  'ui-settings:get'(): UiSettings;
  'ui-settings:set'(patch: UiSettingsPatch): void;
  'models:probe'(model: ModelItem): ModelCapabilityRecord;
  'themes:openCustomConfig'(): void;
  'themes:reloadCustom'(): TerminalScheme[];
  'themes:getCustom'(): TerminalScheme[];
}

/**
 * Payloads by channel. `settings:updated` and `settings:commandPolicyListsUpdated`, which the
 * groups also name, have theirs in the gateway's `Pushes`.
 */
export interface SettingsPushes {
  'settings:inForceUpdated': InForce;
  'ui-settings:updated': UiSettings;
}

/**
 * Members that begin with `on` name pushes, the others requests. `as const` keeps the channels as
 * literal types; as plain strings they could not be matched with the keys of the interfaces.
 */
export const SETTINGS_GROUPS = {
  settings: {
    get: 'settings:get',
    set: 'settings:set',
    getInForce: 'settings:getInForce',
    onInForceUpdated: 'settings:inForceUpdated',
    takeNotices: 'settings:takeNotices',
    setWsGatewayAccess: 'settings:setWsGatewayAccess',
    setWsGatewayConfig: 'settings:setWsGatewayConfig',
    openCommandPolicyFile: 'settings:openCommandPolicyFile',
    getCommandPolicyLists: 'settings:getCommandPolicyLists',
    addCommandPolicyRule: 'settings:addCommandPolicyRule',
    deleteCommandPolicyRule: 'settings:deleteCommandPolicyRule',
    onUpdated: 'settings:updated',
    onCommandPolicyListsUpdated: 'settings:commandPolicyListsUpdated',
  },
  accessTokens: {
    list: 'access-tokens:list',
    create: 'access-tokens:create',
    delete: 'access-tokens:delete',
  },
  uiSettings: { get: 'ui-settings:get', set: 'ui-settings:set', onUpdated: 'ui-settings:updated' },
  models: { probe: 'models:probe' },
  themes: {
    openCustomConfig: 'themes:openCustomConfig',
    reloadCustom: 'themes:reloadCustom',
    getCustom: 'themes:getCustom',
  },
} as const;
