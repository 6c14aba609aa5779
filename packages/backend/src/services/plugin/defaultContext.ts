import type { PluginContext, PluginRecord } from './pluginRecords.ts';

/** A context whose registrations go into the record; it has the last three operations only when they are given. */
export function defaultContext(
  record: PluginRecord,
  exec: PluginContext['exec'],
  readLedger: PluginContext['readLedger'],
  log: PluginContext['log'],
  spawnProcess?: PluginContext['spawnProcess'],
  getSettings?: PluginContext['getSettings'],
  runAgentTask?: PluginContext['runAgentTask'],
): PluginContext {
  const context: PluginContext = {
    registerTool: (tool) => void record.tools.push(tool),
    registerTrigger: (trigger) => void record.triggers.push(trigger),
    registerPanel(nameOrPanel, render) {
      const panel = typeof nameOrPanel === 'string' ? { name: nameOrPanel, render } : nameOrPanel;
      if (typeof panel?.render === 'function') record.panels.push({ name: panel.name, render: panel.render });
    },
    exec,
    readLedger,
    log,
    ...(spawnProcess && { spawnProcess }),
    ...(getSettings && { getSettings }),
    ...(runAgentTask && { runAgentTask }),
  };
  if (getSettings) Object.defineProperty(context, 'settings', { enumerable: true, get: getSettings });
  return context;
}
