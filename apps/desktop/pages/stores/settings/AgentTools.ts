/*
 * Holds three separate lists of tools and replaces each as a whole with what the host answers. A
 * switch is sent to the host first and shows here once the new list is back. Updates of the
 * built-in tools also note their switches in the shared settings copy, so that both agree. The
 * loaders log a failure, while reloadMcpTools lets it reach the caller.
 */
import type { BuiltInToolStatus, PluginToolStatus } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** The tools that the agent can be given: of MCP servers, built in, and of plugins. */
export class AgentTools {
  mcpTools: readonly McpServerSummary[] = [];
  builtInTools: readonly BuiltInToolStatus[] = [];
  pluginTools: readonly PluginToolStatus[] = [];
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  applyMcpToolsUpdate(servers: readonly McpServerSummary[]): void {
    this.mcpTools = servers;
  }

  applyPluginToolsUpdate(tools: readonly PluginToolStatus[]): void {
    this.pluginTools = tools;
  }

  applyBuiltInToolStatusUpdate(statuses: readonly BuiltInToolStatus[]): void {
    this.builtInTools = statuses;
    // Turns the list into a record by name: a on and b off become { a: true, b: false }. Spread
    // last in the note, these win over the stored switches, and names missing from the answer keep
    // theirs.
    const switches = Object.fromEntries(statuses.map(({ name, enabled }) => [name, enabled]));
    this.#copy.note(({ tools }) => ({ tools: { builtIn: { ...tools.builtIn, ...switches } } }));
  }

  async loadTools(): Promise<void> {
    await orLogged('Failed to load tools status', async () => {
      const { tools } = korvash;
      // The three requests run side by side, and one failure leaves the three lists as they were.
      const [mcp, builtIn, plugins] = await Promise.all([
        tools.getMcp(),
        tools.getBuiltIn(),
        tools.getPlugins(),
      ]);
      // One action for the three assignments, so observers react once and do not see new lists
      // beside old ones.
      runInAction(() => {
        this.mcpTools = mcp;
        this.builtInTools = builtIn;
        this.pluginTools = plugins;
      });
    });
  }

  async reloadPluginTools(): Promise<void> {
    await orLogged('Failed to reload plugin tools', () =>
      korvash.tools.getPlugins().then(this.applyPluginToolsUpdate),
    );
  }

  reloadMcpTools(): Promise<void> {
    return korvash.tools.reloadMcp().then(this.applyMcpToolsUpdate);
  }

  setMcpToolEnabled(name: string, enabled: boolean): Promise<void> {
    return this.#copy.reportingFailure(
      korvash.tools.setMcpEnabled(name, enabled).then(this.applyMcpToolsUpdate),
    );
  }

  setBuiltInToolEnabled(name: string, enabled: boolean): Promise<void> {
    return this.#copy.reportingFailure(
      korvash.tools.setBuiltInEnabled(name, enabled).then(this.applyBuiltInToolStatusUpdate),
    );
  }

  openMcpConfig(): Promise<void> {
    return korvash.tools.openMcpConfig();
  }
}
