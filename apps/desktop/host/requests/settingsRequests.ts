/*
 * Answers what a page asks about settings, access tokens, command policy, interface settings and
 * themes. A patch that touches the websocket gateway takes the way through applyWsGatewayConfig,
 * which puts the policy in force before it saves; any other patch is saved at once. Changes that
 * windows have to show are followed by a broadcast or a theme update, in that order after the
 * store has them.
 */
import type { SettingsRequests } from '@tovrel/shared/desktop/settings.ts';
import { STALE_WRITE, writeBasis } from '@tovrel/shared/desktop/writeBasis.ts';
import { describeUnreadable } from '@tovrel/shared/settings/inForce.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import { applyWsGatewayConfig } from './applyWsGatewayConfig.ts';
import { OK, type RequestContext } from './Collaborators.ts';
import { followInForce } from './followInForce.ts';
import { normalizeSyncSettingsPatch } from './normalizeSyncSettingsPatch.ts';

export function settingsRequests(context: RequestContext): RequestHandlers<keyof SettingsRequests> {
  const { shell, windows, settings, uiSettingsStore, gatewayControl } = context;
  const { commandPolicyService: policy, accessTokenService: tokens, themeConfigStore: themes } = context;
  // Read at each call, so that a partial change is laid over the gateway settings as they are by
  // then.
  const savedGateway = () => settings.getSettings().gateway.ws;
  return {
    'settings:get': () => settings.getSettings(),
    async 'settings:set'(_page, patch, basis) {
      // A page may send the basis on which it made its patch. If the current settings give another
      // one for the same patch, the write is refused before anything has changed; without a number
      // there is no such check.
      if (typeof basis === 'number' && basis !== writeBasis(settings.getSettings(), patch))
        throw new Error(STALE_WRITE);
      const ws = patch.gateway?.ws;
      // A patch with only a port keeps the saved access mode and address ranges. The whole patch
      // goes along, because applyWsGatewayConfig also saves the rest of it.
      if (ws) await applyWsGatewayConfig(gatewayControl, settings, { ...savedGateway(), ...ws }, patch);
      else settings.changeSettings(patch);
      // The request is answered only after this, so a failure here reaches the page although the
      // patch is already saved.
      await context.settingsService.settled(patch);
    },
    'settings:setSync'(_page, patch) {
      // Unlike settings:set, a refusal comes back as an answer with its message and not as a
      // rejected request.
      try {
        settings.changeSettings(normalizeSyncSettingsPatch(patch));
        return OK;
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      }
    },
    'settings:getInForce': followInForce(context),
    'settings:takeNotices': () => context.settingsNotices.splice(0),
    'settings:setWsGatewayAccess': (_page, access) =>
      applyWsGatewayConfig(gatewayControl, settings, { ...savedGateway(), access }),
    'settings:setWsGatewayConfig': (_page, ws) => applyWsGatewayConfig(gatewayControl, settings, ws),

    async 'settings:openCommandPolicyFile'() {
      policy.file.ensure();
      await shell.openPath(policy.file.path);
    },
    'settings:getCommandPolicyLists': () => policy.getLists(),
    'settings:addCommandPolicyRule': (_page, listName, rule) => policy.addRule(listName, rule),
    'settings:deleteCommandPolicyRule': (_page, listName, rule) => policy.deleteRule(listName, rule),

    'access-tokens:list': () => tokens.listTokens(),
    'access-tokens:create': (_page, name) => tokens.createToken(name),
    'access-tokens:delete': (_page, id) => tokens.deleteToken(id),
    'models:probe': (_page, model) => context.modelCapabilityService.probe(model),

    'ui-settings:get': () => uiSettingsStore.getSettings(),
    'ui-settings:set'(_page, patch) {
      uiSettingsStore.setSettings(patch);
      // Sends what the store now holds and not the patch, so each window gets the full settings.
      shell.broadcast('ui-settings:updated', uiSettingsStore.getSettings());
      windows.updateWindowsThemeIfNeeded();
    },
    'themes:openCustomConfig': () => themes.openCustomThemeFile(),
    'themes:getCustom': () => themes.loadCustomThemes(),
    async 'themes:reloadCustom'() {
      // The file's unreadable state is looked at after this load, and the windows' theme is left
      // alone when it is set.
      const loaded = await themes.loadCustomThemes();
      // An empty list would cost the user the theme that they have chosen.
      if (themes.file.unreadable) throw new Error(describeUnreadable(themes.file.unreadable));
      windows.updateWindowsThemeIfNeeded();
      return loaded;
    },
  };
}
