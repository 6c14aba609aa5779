import { existsSync } from 'node:fs';
import { asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { EditedFile } from '../util/disk/EditedFile.ts';
import { parseJsonObject } from '../util/disk/parseJsonFile.ts';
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

/** Creates the file when it is missing. */
export async function ensureMcpConfigFile(
  file: EditedFile,
  readTemplate?: () => Promise<PlainObject | undefined>,
): Promise<void> {
  if (existsSync(file.path)) return;
  const template = await readTemplate?.();
  writeMcpConfig(file, template ?? emptyMcpConfig());
}

export function writeMcpConfig(file: EditedFile, config: PlainObject | McpConfig): void {
  file.write(JSON.stringify(config, null, 2));
}

/** Reads the file, and completes it where a server lacks its switch. */
export function loadMcpConfig(file: EditedFile): McpConfig {
  const { config, isIncomplete } = file.read((text) => normalizeMcpConfig(parseJsonObject(text)));
  if (isIncomplete) writeMcpConfig(file, config);
  return config;
}

/** Takes what the runtime knows of the document; it is incomplete when a server's switch is missing. */
function normalizeMcpConfig({ mcpServers }: PlainObject): { config: McpConfig; isIncomplete: boolean } {
  const entries = Object.entries(asRecord(mcpServers)).filter((entry): entry is [string, PlainObject] =>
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
