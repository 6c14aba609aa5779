import { setTimeout as pause } from 'node:timers/promises';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import type { McpServerStatus, McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { closeToOthers } from '../util/disk/closeToOthers.ts';
import { EditedFile } from '../util/disk/EditedFile.ts';
import { type OpenPath, requireOpenPath } from '../util/disk/requireOpenPath.ts';
import { present } from '../util/present.ts';
import type { McpConnection, McpTool } from './McpConnection.ts';
import {
  emptyMcpConfig,
  ensureMcpConfigFile,
  loadMcpConfig,
  type McpConfig,
  type McpServerConfig,
  writeMcpConfig,
} from './mcpConfig.ts';

/** A host waits for its servers at start-up; one that installs itself first, or never answers, must not hold it up. */
const START_WAIT_MS = 10_000;
/** How long after each end a server is started anew: first for a restart of its own, at last for an outage. */
const RESTART_DELAYS_MS = [1000, 5000, 30_000, 120_000, 600_000];
/** A connection that has lasted so long begins the delays again; one that ends at once must not do so for ever. */
const STABLE_MS = 60_000;

export interface McpRuntimeOptions {
  getConfigPath: () => string;
  openPath?: OpenPath;
  /** The first content of a new configuration file. */
  readTemplateConfig?: () => Promise<PlainObject | undefined>;
  logger?: Pick<Console, 'info' | 'warn' | 'error'>;
  startWaitMs?: number;
}

interface McpServerState {
  status: McpServerStatus;
  /** From the start of an attempt until the server is stopped or has failed. */
  connection?: McpConnection;
  error?: string;
}

/**
 * Connects to the MCP servers of the configuration file and offers their tools. Changes of the file and of the set of
 * servers take turns; a server's start does not hold its turn, so that a server that never answers can be reloaded or
 * switched off, and keeps no other waiting.
 */
export class McpRuntimeCore {
  /** Hears of every change of the servers' states. */
  readonly updated = new Listeners<[McpServerSummary[]]>();
  readonly file: EditedFile;
  readonly #options: McpRuntimeOptions;
  readonly #changes = new TurnQueue();
  readonly #servers = new Map<string, McpServerState>();
  #config: McpConfig = emptyMcpConfig();
  #toolsByName = new Map<string, McpTool>();

  constructor(options: McpRuntimeOptions) {
    this.#options = options;
    this.file = new EditedFile(options.getConfigPath());
  }

  getConfigPath(): string {
    return this.file.path;
  }

  async openConfigFile(): Promise<void> {
    const openPath = requireOpenPath(this.#options.openPath);
    await ensureMcpConfigFile(this.file, this.#options.readTemplateConfig);
    await openPath(this.getConfigPath());
  }

  /** Reads the file anew and restarts every server; answers when each one is connected or has failed, or is slow. */
  async reloadAll(): Promise<McpServerSummary[]> {
    const starts = await this.#changes.run(async () => {
      this.#config = await this.#load();
      await this.#closeAll();
      const servers = Object.entries(this.#config.mcpServers);
      for (const [name] of servers) this.#servers.set(name, { status: 'disabled' });
      return servers.filter(([, { enable }]) => enable).map(([name, server]) => this.#start(name, server));
    });
    return this.#settle(starts);
  }

  /** One summary for each server of the file, in its order. */
  getSummaries(): McpServerSummary[] {
    return Object.entries(this.#config.mcpServers).map(([name, { enable }]) => {
      const server = this.#servers.get(name);
      if (!server) return { name, enabled: enable, status: enable ? 'connecting' : 'disabled' };
      const { status, error, connection } = server;
      const toolCount = status === 'connected' ? (connection?.tools.length ?? 0) : 0;
      return present({ name, enabled: enable, status, error, toolCount });
    });
  }

  async setServerEnabled(name: string, enabled: boolean): Promise<McpServerSummary[]> {
    const starts = await this.#changes.run(async () => {
      const config = await this.#load();
      if (!Object.hasOwn(config.mcpServers, name)) {
        throw new Error(`MCP server "${name}" not found in config`);
      }
      return this.#switch(config, new Map([[name, enabled]]));
    });
    return this.#settle(starts);
  }

  /** Switches those servers that the file has and that are not yet as wanted. */
  async setServerEnabledBatch(enabledByName: Record<string, boolean>): Promise<McpServerSummary[]> {
    const starts = await this.#changes.run(async () => {
      const config = await this.#load();
      const changes = Object.entries(enabledByName).filter(
        ([name, enabled]) =>
          typeof enabled === 'boolean' &&
          Object.hasOwn(config.mcpServers, name) &&
          config.mcpServers[name]!.enable !== enabled,
      );
      return changes.length > 0 ? this.#switch(config, new Map(changes)) : undefined;
    });
    return starts ? this.#settle(starts) : this.getSummaries();
  }

  isMcpToolName(toolName: string): boolean {
    return this.#toolsByName.has(toolName);
  }

  /** The tools of every connected server, as they are offered to a model. */
  getActiveTools(): FunctionTool[] {
    return this.#connectedTools().map(({ definition }) => definition);
  }

  /** Calls the tool and answers a text, or the parts of an answer that is more than text. */
  async invokeTool(toolName: string, args: unknown, signal?: AbortSignal): Promise<unknown> {
    const tool = this.#toolsByName.get(toolName);
    if (!tool) throw new Error(`MCP tool "${toolName}" not found`);
    return tool.invoke(args, signal);
  }

  /** Ends every connection and every process behind one, for the end of the host. */
  stopAll(): Promise<void> {
    return this.#changes.run(() => this.#closeAll());
  }

  /** A file that cannot be read holds no servers and stays as it is. */
  async #load(): Promise<McpConfig> {
    await ensureMcpConfigFile(this.file, this.#options.readTemplateConfig);
    try {
      // Whoever has written it by hand has written keys into it.
      closeToOthers(this.file.path);
      return loadMcpConfig(this.file);
    } catch (error) {
      this.#warn(`${this.file.path} cannot be read, so that it counts as empty.`, error);
      return emptyMcpConfig();
    }
  }

  /** Writes the switches into the file and answers the starts that follow from them. */
  async #switch(config: McpConfig, enabledByName: ReadonlyMap<string, boolean>): Promise<Promise<void>[]> {
    for (const [name, enabled] of enabledByName) config.mcpServers[name]!.enable = enabled;
    writeMcpConfig(this.file, config);
    this.#config = config;
    // A server that runs ends before it is started anew.
    await Promise.all([...enabledByName.keys()].map((name) => this.#stop(name)));
    return [...enabledByName]
      .filter(([, enabled]) => enabled)
      .map(([name]) => this.#start(name, config.mcpServers[name]!));
  }

  /** Connects to a server; a failure shows in the server's summary. */
  async #start(name: string, config: McpServerConfig, restarts = 0): Promise<void> {
    const server: McpServerState = { status: 'connecting' };
    this.#servers.set(name, server);
    // The protocol's library is large, and a host without servers never needs it.
    const { McpConnection } = await import('./McpConnection.ts');
    if (this.#servers.get(name) !== server) return;
    const connection = new McpConnection(name, config);
    server.connection = connection;
    let connectedAt = 0;
    connection.onEnd = (cause) => {
      this.#fail(
        name,
        server,
        `MCP server ${name} has ended`,
        new Error(cause ? `The connection has ended: ${cause}` : 'The server has ended.'),
      );
      this.#announce();
      this.#startAgain(name, config, performance.now() - connectedAt > STABLE_MS ? 0 : restarts);
    };
    try {
      await connection.open();
      connectedAt = performance.now();
      server.status = 'connected';
      this.#indexTools();
    } catch (error) {
      this.#fail(name, server, `Failed to start MCP server ${name}`, error);
      // At the start of a machine, a server elsewhere may come up later than this host. A program that fails at its
      // first start is more likely wrong.
      if (restarts > 0 || config.url || config.serverUrl) this.#startAgain(name, config, restarts);
    }
  }

  #startAgain(name: string, config: McpServerConfig, restarts: number): void {
    const ended = this.#servers.get(name);
    const delay = RESTART_DELAYS_MS[restarts];
    if (ended?.status !== 'error' || delay === undefined) return;
    const restart = async () => {
      // Switched off, reloaded or stopped meanwhile.
      if (this.#servers.get(name) !== ended) return;
      await this.#start(name, config, restarts + 1);
      this.#announce();
    };
    setTimeout(() => void restart(), delay).unref();
  }

  #fail(name: string, server: McpServerState, what: string, error: unknown): void {
    // Whoever has stopped or restarted the server meanwhile has closed this connection.
    if (this.#servers.get(name) !== server) return;
    this.#servers.set(name, {
      status: 'error',
      error: messageOf(error),
    });
    this.#indexTools();
    this.#warn(`${what}.`, error);
  }

  #warn(message: string, error: unknown): void {
    (this.#options.logger ?? console).warn(`[McpRuntimeCore] ${message}`, error);
  }

  async #stop(name: string): Promise<void> {
    const server = this.#servers.get(name);
    if (!server) return;
    this.#servers.set(name, { status: 'disabled' });
    this.#indexTools();
    await server.connection?.close();
  }

  async #closeAll(): Promise<void> {
    const servers = [...this.#servers.values()];
    this.#servers.clear();
    this.#indexTools();
    await Promise.all(servers.map(({ connection }) => connection?.close()));
  }

  /** Waits for the starts, though not for ever, and shows each server as soon as it is settled. */
  async #settle(starts: readonly Promise<void>[]): Promise<McpServerSummary[]> {
    let pending = starts.length;
    let isAnswered = false;
    const settle = async (start: Promise<void>) => {
      await start;
      pending--;
      if (pending > 0 || isAnswered) this.#announce();
    };
    const lapse = pause(this.#options.startWaitMs ?? START_WAIT_MS, undefined, { ref: false });
    await Promise.race([Promise.all(starts.map(settle)), lapse]);
    isAnswered = true;
    return this.#announce();
  }

  #announce(): McpServerSummary[] {
    const summaries = this.getSummaries();
    this.updated.notify(summaries);
    return summaries;
  }

  #connectedTools(): McpTool[] {
    const connected = [...this.#servers.values()].filter(({ status }) => status === 'connected');
    return connected.flatMap(({ connection }) => connection?.tools ?? []);
  }

  #indexTools(): void {
    this.#toolsByName = new Map(this.#connectedTools().map((tool) => [tool.definition.function.name, tool]));
  }
}
