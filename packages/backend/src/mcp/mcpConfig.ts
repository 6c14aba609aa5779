import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { parseJsonFile } from '../util/disk/parseJsonFile.ts';
import { replaceFileSync } from '../util/disk/replaceFile.ts';
import { present } from '../util/present.ts';

/** One server of the configuration file. `serverUrl` means SSE, else `url` streamable HTTP, else `command` a program. */
export interface McpServerConfig {
  command?: string;
  args?: string[];
  env?: PlainObject;
  cwd?: string;
  url?: string;
  serverUrl?: string;
  headers?: PlainObject;
  enable: boolean;
}

export interface McpConfig {
  mcpServers: Record<string, McpServerConfig>;
}

export function emptyMcpConfig(): McpConfig {
  return { mcpServers: {} };
}

export function writeMcpConfig(path: string, config: PlainObject | McpConfig): void {
  replaceFileSync(path, JSON.stringify(config, null, 2));
}

export async function ensureMcpConfigFile(
  path: string,
  readTemplate?: () => Promise<PlainObject | undefined>,
): Promise<void> {
  if (existsSync(path)) return;
  const template = await readTemplate?.();
  writeMcpConfig(path, template ?? emptyMcpConfig());
}

/** Reads the file, and completes it where a server lacks its switch. */
export async function loadMcpConfig(path: string): Promise<McpConfig> {
  const { config, isIncomplete } = normalizeMcpConfig(parseJsonFile(await readFile(path, 'utf8')));
  if (isIncomplete) writeMcpConfig(path, config);
  return config;
}

/** Takes what the runtime knows of the document; it is incomplete when a server's switch is missing. */
function normalizeMcpConfig(document: unknown): { config: McpConfig; isIncomplete: boolean } {
  const servers = asRecord(asRecord(document).mcpServers);
  const entries = Object.entries(servers).filter((entry): entry is [string, PlainObject] =>
    isPlainObject(entry[1]),
  );
  return {
    config: {
      mcpServers: Object.fromEntries(entries.map(([name, server]) => [name, normalizeServer(server)])),
    },
    isIncomplete: entries.some(([, server]) => server.enable === undefined),
  };
}

function normalizeServer(server: PlainObject): McpServerConfig {
  return {
    ...present({
      command: asString(server.command),
      args: Array.isArray(server.args) ? server.args.map(String) : undefined,
      env: isPlainObject(server.env) ? server.env : undefined,
      cwd: asString(server.cwd),
      url: asString(server.url),
      serverUrl: asString(server.serverUrl),
      headers: isPlainObject(server.headers) ? server.headers : undefined,
    }),
    enable: server.enable === true,
  };
}

/** The members of a hand-written map that hold text. */
export function textValues(map: PlainObject | undefined): Record<string, string> {
  const entries = Object.entries(map ?? {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return Object.fromEntries(entries);
}
