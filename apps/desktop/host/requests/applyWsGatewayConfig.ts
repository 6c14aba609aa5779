import type { LiveSettings } from '@tovrel/backend/services/Gateway/bridges/configurationBridges.ts';
import { normalizeAllowedCidrs } from '@tovrel/backend/services/Gateway/websocket/gatewayPolicy.ts';
import type { WebSocketGatewayControlService } from '@tovrel/backend/services/Gateway/websocket/WebSocketGatewayControlService.ts';
import type { WsGatewayConfig } from '@tovrel/shared/desktop/settings.ts';
import { GATEWAY_ACCESS_MODES, type SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { isPort } from '@tovrel/shared/util/isPort.ts';
import { assertInForce } from '../desktopGateway.ts';

/**
 * Puts a gateway policy in force and then saves it, together with the rest of a patch. When either fails the gateway
 * goes back to what it was, so the settings never hold a policy that it refused, nor it one that they lack.
 */
export async function applyWsGatewayConfig(
  control: WebSocketGatewayControlService,
  settings: LiveSettings,
  { access, port, allowedCidrs }: WsGatewayConfig,
  patch: SettingsPatch = {},
): Promise<WsGatewayConfig> {
  if (!GATEWAY_ACCESS_MODES.includes(access))
    throw new Error(`Invalid websocket gateway access mode: ${access}`);
  if (!isPort(Number(port))) throw new Error(`Invalid websocket gateway port: ${port}`);
  const ws = { access, port: Number(port), allowedCidrs: normalizeAllowedCidrs(allowedCidrs) };
  const former = control.getState();
  const state = await control.applyPolicy(ws);
  try {
    assertInForce(state);
    return settings.changeSettings({ ...patch, gateway: { ...patch.gateway, ws } }).gateway.ws;
  } catch (error) {
    await control.applyPolicy({ ...former, hostOverride: former.host });
    throw error;
  }
}
