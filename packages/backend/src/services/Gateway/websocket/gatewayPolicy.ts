import { GATEWAY_ACCESS_MODES, type GatewayAccessMode } from '@tovrel/shared/settings/settings.ts';
import { isPort } from '@tovrel/shared/util/isPort.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';

export interface WsGatewayPolicy {
  /** Who can reach the gateway's port. */
  access: GatewayAccessMode;
  port: number;
  /** The address to listen on in place of the access mode's own. */
  hostOverride?: string;
  /** IPv4 ranges or single addresses that access "custom" admits. */
  allowedCidrs?: string[];
}

export interface GatewayPolicyEnvOptions {
  env: NodeJS.ProcessEnv;
  defaultPolicy: WsGatewayPolicy;
  hostVarName: string;
  portVarName: string;
  enableVarName?: string;
}

export function resolveWsGatewayHost(access: GatewayAccessMode): string {
  if (access === 'disabled') throw new Error('Disabled access does not map to a host.');
  return access === 'localhost' ? '127.0.0.1' : '0.0.0.0';
}

export function resolveWsGatewayAccessFromHost(host: string): 'localhost' | 'internet' {
  const isLoopbackName = ['127.0.0.1', 'localhost', '::1'].includes(host.trim().toLowerCase());
  return isLoopbackName ? 'localhost' : 'internet';
}

function resolveAccessWithHostOverride(
  defaultAccess: GatewayAccessMode,
  hostAccess: 'localhost' | 'internet',
): GatewayAccessMode {
  if (hostAccess === 'localhost') return 'localhost';
  return defaultAccess === 'lan' || defaultAccess === 'custom' ? defaultAccess : 'internet';
}

export function parsePort(raw: string | undefined, fallback: number): number {
  return raw && isPort(Number(raw)) ? Number(raw) : fallback;
}

/** "on" and "off" in their usual spellings; anything else says nothing. */
export function parseBoolean(raw: string | undefined): boolean | undefined {
  const text = raw?.trim().toLowerCase() ?? '';
  if (['1', 'true', 'yes', 'on'].includes(text)) return true;
  if (['0', 'false', 'no', 'off'].includes(text)) return false;
  return undefined;
}

export function normalizeAllowedCidrs(raw: unknown): string[] {
  if (!Array.isArray(raw)) return [];
  return raw.map(trimmedText).filter(Boolean);
}

/** The policy that a host starts with: its default, as far as the environment does not say otherwise. */
export function resolveWsGatewayPolicyFromEnv(options: GatewayPolicyEnvOptions): WsGatewayPolicy {
  const { env, defaultPolicy, hostVarName, portVarName, enableVarName } = options;
  const port = parsePort(env[portVarName], defaultPolicy.port);
  const isEnabled = enableVarName === undefined ? undefined : parseBoolean(env[enableVarName]);
  if (isEnabled === false) return { access: 'disabled', port };

  const { access, allowedCidrs } = defaultPolicy;
  const hostOverride = env[hostVarName]?.trim();
  if (hostOverride) {
    const hostAccess = resolveWsGatewayAccessFromHost(hostOverride);
    return { access: resolveAccessWithHostOverride(access, hostAccess), port, hostOverride, allowedCidrs };
  }
  if (isEnabled && access === 'disabled') return { access: 'localhost', port };
  return { access, port, allowedCidrs };
}

/** A policy from outside, checked and in one form; fails with a message that names what is wrong. */
export function normalizeWsGatewayPolicy(policy: {
  access: string;
  port: number | string;
  hostOverride?: string;
  allowedCidrs?: unknown;
}): Required<WsGatewayPolicy> {
  const access = GATEWAY_ACCESS_MODES.find((mode) => mode === policy.access);
  if (!access) throw new Error(`Invalid websocket access mode: ${policy.access}`);
  const port =
    typeof policy.port === 'string' && policy.port.trim() === '' ? Number.NaN : Number(policy.port);
  if (!isPort(port)) throw new Error(`Invalid websocket port: ${policy.port}`);
  const allowedCidrs = normalizeAllowedCidrs(policy.allowedCidrs);
  if (access === 'custom' && allowedCidrs.length === 0) {
    throw new Error('Custom websocket access mode requires at least one allowed CIDR.');
  }
  return { access, port, hostOverride: policy.hostOverride?.trim() ?? '', allowedCidrs };
}
