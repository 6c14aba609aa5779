import type { ChildProcess, StdioOptions } from 'node:child_process';

/** The content of a plugin's "plugin.json"; keys that we do not know are carried along. */
export interface PluginManifest {
  name: string;
  version: string;
  /** The entry module, relative to the plugin's folder. */
  entry?: unknown;
  [key: string]: unknown;
}

/** An agent tool as a plugin registers it. */
export interface RegisteredTool {
  name: string;
  description?: string;
  /** A JSON schema, or a map from argument name to the schema of the argument. */
  params?: unknown;
  handler(args: unknown): unknown;
}

/** A registered tool as the agent receives it. */
export interface PluginTool extends Required<RegisteredTool> {
  plugin: string;
}

export interface PluginPanel {
  name: string;
  render(...args: unknown[]): unknown;
}

/** One plugin: loaded (`loadedAt`), failed (`error`), or for a few seconds neither. */
export interface PluginRecord {
  id: string;
  dir: string;
  manifest: PluginManifest;
  enabled: boolean;
  tools: RegisteredTool[];
  triggers: unknown[];
  panels: PluginPanel[];
  loadedAt?: number;
  error?: string;
}

export interface AgentTaskResult {
  /** Whether the agent said anything. */
  ok: boolean;
  answer: string;
  sessionId: string;
}

/** What a plugin's `register` receives. */
export interface PluginContext {
  registerTool(tool: RegisteredTool): void;
  registerTrigger(trigger: unknown): void;
  registerPanel(nameOrPanel: string | PluginPanel, render?: PluginPanel['render']): void;
  exec(command: string, options?: { host?: string }): Promise<string>;
  readLedger(name: string): unknown;
  log(line: string): void;
  spawnProcess?(
    command: string,
    args?: string[],
    options?: { env?: NodeJS.ProcessEnv; detached?: boolean; stdio?: StdioOptions },
  ): ChildProcess;
  getSettings?(): object;
  /** What `getSettings` answers, read afresh at every access. */
  readonly settings?: object;
  runAgentTask?(
    prompt: string,
    options?: { sessionId?: string; timeoutMs?: number },
  ): Promise<AgentTaskResult>;
}
