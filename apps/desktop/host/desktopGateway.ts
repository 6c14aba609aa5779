import type { Services } from '@tovrel/backend/runtimes/buildServices.ts';
import { createGatewayControl } from '@tovrel/backend/runtimes/createGatewayControl.ts';
import { resolveWsGatewayPolicyFromEnv } from '@tovrel/backend/services/Gateway/websocket/gatewayPolicy.ts';
import type {
  WebSocketGatewayControlService,
  WsGatewayState,
} from '@tovrel/backend/services/Gateway/websocket/WebSocketGatewayControlService.ts';
import type { WsGatewayConfig } from '@tovrel/shared/desktop/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const log = logger('Main');

/** The headless server's port, less what only a server offers: history search, backups, plugin tools, machine identities. */
export function createDesktopGatewayControl(services: Services): WebSocketGatewayControlService {
  const control = createGatewayControl(services);
  const { bridges, gatewayService } = services;
  delete bridges.historyBridge;
  delete bridges.toolsBridge?.getPlugins;

  const { listTerminals } = bridges.terminalBridge!;
  bridges.terminalBridge!.listTerminals = () => listTerminals!().map(({ monitorIdentity: _, ...tab }) => tab);

  // The windows hold a copy of the settings, and must not go on from a stale one.
  const pushing = <Result>(changed: Result) => {
    gatewayService.broadcastRaw('settings:updated', services.settingsService.getSettings());
    return changed;
  };
  const { setSettings } = bridges.settingsBridge!;
  const { setActiveProfile } = bridges.profileBridge!;
  bridges.settingsBridge!.setSettings = async (patch) => pushing(await setSettings!(patch));
  bridges.profileBridge!.setActiveProfile = (profileId) => pushing(setActiveProfile!(profileId));
  return control;
}

export function assertInForce({ running, access, port }: WsGatewayState): void {
  if (running || access === 'disabled') return;
  throw new Error(`The gateway cannot listen on port ${port}; another program may be using it.`);
}

/** What the environment says counts for this start only. Without a gateway the windows still work. */
export async function applyStartupPolicy(
  control: WebSocketGatewayControlService,
  saved: WsGatewayConfig,
): Promise<void> {
  try {
    const state = await control.applyPolicy(
      resolveWsGatewayPolicyFromEnv({
        env: process.env,
        defaultPolicy: saved,
        enableVarName: 'KORVASH_WS_ENABLE',
        hostVarName: 'KORVASH_WS_HOST',
        portVarName: 'KORVASH_WS_PORT',
      }),
    );
    assertInForce(state);
  } catch (error) {
    log.error('Failed to apply websocket gateway startup policy:', messageOf(error));
  }
}
