import type { PluginToolInfo, PluginToolStatus } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { findBuiltInTool } from '../AgentHelper/catalogue/builtInToolInfo.ts';
import { stringifyToolResult } from './toolCalls/toolResultText.ts';

export type PluginToolHandler = (args: unknown) => unknown;

/** An agent tool as a plugin declares it. */
export interface PluginTool {
  name: string;
  description?: string;
  /** A JSON schema, or a map from argument name to the schema of the argument. */
  params?: unknown;
  handler: PluginToolHandler;
  plugin?: string;
}

/** The tools that plugins add; each installation replaces all of the one before. */
export class PluginTools {
  #handlers = new Map<string, PluginToolHandler>();
  #schemas: FunctionTool[] = [];
  #infos: PluginToolInfo[] = [];

  /**
   * Of two tools with one name the first one counts. A built-in tool keeps its name also while it is switched off:
   * a run ends when the model calls that.
   */
  install(installed: readonly PluginTool[]): void {
    const tools = [...Map.groupBy(installed, ({ name }) => name).values()]
      .map(([first]) => first!)
      .filter(({ name }) => !findBuiltInTool(name));
    this.#handlers = new Map(tools.map(({ name, handler }) => [name, handler]));
    this.#schemas = tools.map(({ name, description, params }) => ({
      type: 'function',
      function: { name, description: description || name, parameters: toSchema(params) },
    }));
    this.#infos = tools.map(({ name, description, plugin }) => ({
      name,
      description: description || name,
      plugin: plugin || 'plugin',
    }));
  }

  has(name: string): boolean {
    return this.#handlers.has(name);
  }

  /** Answers the result as the model reads it; what a failing tool says is as foreign as its results. */
  async run(name: string, args: Record<string, unknown>): Promise<string> {
    try {
      return stringifyToolResult(await this.#handlers.get(name)?.(args));
    } catch (error) {
      throw new Error(stringifyToolResult(messageOf(error)), { cause: error });
    }
  }

  getSchemas(): FunctionTool[] {
    return this.#schemas;
  }

  list(): PluginToolStatus[] {
    return this.#infos.map((info) => ({ ...info, enabled: true }));
  }
}

function toSchema(params: unknown): Record<string, unknown> {
  if (isPlainObject(params) && typeof params.type === 'string') return params;
  return {
    type: 'object',
    properties: asRecord(params),
    additionalProperties: true,
  };
}
