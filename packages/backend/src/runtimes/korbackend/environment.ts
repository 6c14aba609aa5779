import { resolve } from 'node:path';
import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settings/settingsDefaults.ts';
import {
  parsePort,
  resolveWsGatewayAccessFromHost,
  resolveWsGatewayPolicyFromEnv,
  type WsGatewayPolicy,
} from '../../services/Gateway/websocket/gatewayPolicy.ts';
import { ensurePrivateDirectory } from '../../util/disk/ensurePrivateDirectory.ts';

/** All that bear the server's name. */
const VARIABLES: readonly string[] = [
  'KORBACKEND_API_KEY',
  'KORBACKEND_BASE_URL',
  'KORBACKEND_BOOTSTRAP_LOCAL_TERMINAL',
  'KORBACKEND_DATA_DIR',
  'KORBACKEND_MODEL',
  'KORBACKEND_TERMINAL_CWD',
  'KORBACKEND_TERMINAL_ID',
  'KORBACKEND_TERMINAL_SHELL',
  'KORBACKEND_TERMINAL_TITLE',
  'KORBACKEND_VERSION',
  'KORBACKEND_WS_ENABLE',
  'KORBACKEND_WS_HOST',
  'KORBACKEND_WS_PORT',
];

/** Variables that are meant for the server and that nobody reads, such as misspelt ones. */
export function listUnknownVariables(env = process.env): string[] {
  return Object.keys(env).filter((name) => name.startsWith('KORBACKEND_') && !VARIABLES.includes(name));
}

/** The folder that holds everything the server keeps. */
export function resolveDataDir(env = process.env): string {
  return resolve(env.KORBACKEND_DATA_DIR?.trim() || '.korbackend-data');
}

/** Makes the folder when it is missing. */
export function ensureDataDir(): string {
  const dataDir = resolveDataDir();
  ensurePrivateDirectory(dataDir);
  return dataDir;
}

/** On only for the usual spellings of yes; an empty variable counts as unset. */
export function boolFromEnv(name: string, fallback: boolean, env = process.env): boolean {
  const value = env[name];
  return value ? ['1', 'true', 'yes', 'on'].includes(value.toLowerCase()) : fallback;
}

/** What is no number, or zero, gives the default. */
export function limitFromEnv(name: string, fallback: number, env = process.env): number {
  return Number(env[name]) || fallback;
}

/** A capacity or rate, which makes no sense below zero. */
export function positiveFromEnv(name: string, fallback: number, env = process.env): number {
  const value = limitFromEnv(name, fallback, env);
  return value > 0 ? value : fallback;
}

/** Everybody with a token may connect, unless the environment names a loopback host or switches the gateway off. */
export function gatewayPolicyFromEnv(env = process.env): WsGatewayPolicy {
  const host = env.KORBACKEND_WS_HOST?.trim() || '0.0.0.0';
  const port = parsePort(env.KORBACKEND_WS_PORT, DEFAULT_GATEWAY_PORT);
  return resolveWsGatewayPolicyFromEnv({
    env,
    defaultPolicy: { access: resolveWsGatewayAccessFromHost(host), port },
    hostVarName: 'KORBACKEND_WS_HOST',
    portVarName: 'KORBACKEND_WS_PORT',
    enableVarName: 'KORBACKEND_WS_ENABLE',
  });
}
