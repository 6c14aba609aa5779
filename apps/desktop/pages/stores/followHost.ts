import { toastStore } from '../shell/state/toastStore.ts';
import type { StoreAreas } from './StoreAreas.ts';
import { log } from './storeLog.ts';

/** The host wires plugin tools late in its start. */
const PLUGIN_RELOAD_DELAYS_MS = [2500, 8000];

/** Applies the host's pushes for the rest of the page's life, each as one change. */
export function followHost({
  copy,
  chat,
  tabs,
  monitor,
  transfers,
  editor,
  tools,
  skills,
  agent,
  remote,
  facts,
}: StoreAreas): void {
  korvash.agent.onUiUpdate(chat.handleUiUpdate);
  korvash.agent.onSessionRenamed(({ sessionId, title }) => chat.applyTitle(sessionId, title));
  korvash.chats.onClosed(({ sessionId }) => chat.applyClosing(sessionId));
  korvash.agent.onSessionsDeleted(({ sessionIds }) => chat.applyDeletion(sessionIds));
  korvash.terminal.onTabsUpdated(tabs.reconcileTerminalTabs);
  monitor.ensureMonitorListener(copy.settings?.monitorEnabledSources);
  korvash.settings.onUpdated(copy.applyBackendSettingsUpdate);
  korvash.uiSettings.onUpdated(copy.applyUiSettingsUpdate);
  korvash.settings.onInForceUpdated((inForce) => {
    facts.apply(inForce);
    log.inBackground(
      'Reading the edited files',
      Promise.all([agent.loadCommandPolicyLists(), remote.loadAccessTokens()]),
    );
  });
  korvash.settings.onCommandPolicyListsUpdated(agent.applyCommandPolicyListsUpdate);
  korvash.tools.onMcpUpdated(tools.applyMcpToolsUpdate);
  korvash.tools.onPluginsUpdated(tools.applyPluginToolsUpdate);
  korvash.tools.onBuiltInUpdated(tools.applyBuiltInToolStatusUpdate);
  korvash.skills.onUpdated(skills.applySkillStatusUpdate);
  korvash.memory.onUpdated(agent.applyMemorySnapshotUpdate);
  korvash.filesystem.onPathRenamed(editor.fileEditor.followRename);
  korvash.filesystem.onFileWritten(editor.fileEditor.followWrite);
  korvash.filesystem.onTransferTaskUpdated(transfers.applyFileTransferTaskUpdate);
  korvash.filesystem.onTransferTaskRemoved(({ transferId }) => transfers.removeFileTransferTask(transferId));
}

/** Fills the copies that the workspace does not wait for. */
export function loadInBackground({ facts, tools, skills, agent, remote, version }: StoreAreas): void {
  const loads = [
    facts.load(),
    tools.loadTools(),
    skills.loadSkills(),
    agent.loadMemory(),
    agent.loadCommandPolicyLists(),
    remote.loadAccessTokens(),
    remote.loadMobileWebStatus(),
    version.loadVersionState(),
    version.checkVersion(),
    showSettingsNotices(),
  ];
  log.inBackground('Loading the configuration', Promise.all(loads));
  for (const delay of PLUGIN_RELOAD_DELAYS_MS) setTimeout(tools.reloadPluginTools, delay);
}

/** What was wrong with the settings at this start stays on the screen until it has been read. */
async function showSettingsNotices(): Promise<void> {
  for (const message of await korvash.settings.takeNotices())
    toastStore.push({ kind: 'danger', message, duration: 0 });
}
