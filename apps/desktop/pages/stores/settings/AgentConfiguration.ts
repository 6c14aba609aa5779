/*
 * Keeps observable copies of the command policy lists, the memory file and the warnings of the
 * last slot operation, and passes the user's changes on to the host through korvash. Answers from
 * the host come in through the apply methods, so a field changes when the host has replied and not
 * when the request leaves. A slot operation answers with the whole configuration at once, which is
 * spread over this store, the shared settings copy, the tools and the skills. The apply methods
 * are handed to then as bare references and use this, so STORE_OPTIONS has to keep them bound.
 */
import type { AgentSettingResult } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { AgentSettingState } from '@tovrel/shared/settings/settings.ts';
import type { CommandPolicyListName, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import { makeAutoObservable } from 'mobx';
import { orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { AgentSkills } from './AgentSkills.ts';
import type { AgentTools } from './AgentTools.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** The agent's command rules and memory file, and the slots that keep its whole configuration. */
export class AgentConfiguration {
  commandPolicyLists: CommandPolicyLists = { allowlist: [], denylist: [], asklist: [] };
  memoryFilePath = '';
  memoryContent = '';
  /** Of the last slot operation in this window. */
  agentSettingWarnings: readonly string[] = [];
  readonly #copy: SettingsCopy;
  readonly #tools: AgentTools;
  readonly #skills: AgentSkills;

  constructor(copy: SettingsCopy, tools: AgentTools, skills: AgentSkills) {
    this.#copy = copy;
    this.#tools = tools;
    this.#skills = skills;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  get agentSettingState(): AgentSettingState {
    // Before the settings have arrived this reads as no slots and no active one, so views need no
    // null check.
    return this.#copy.settings?.agentSettings ?? { profiles: [], activeProfileId: null };
  }

  applyCommandPolicyListsUpdate(lists: CommandPolicyLists): void {
    this.commandPolicyLists = lists;
  }

  async loadCommandPolicyLists(): Promise<void> {
    await orLogged('Failed to load command policy lists', () =>
      korvash.settings.getCommandPolicyLists().then(this.applyCommandPolicyListsUpdate),
    );
  }

  addCommandPolicyRule(listName: CommandPolicyListName, rule: string): Promise<void> {
    return this.#takeLists(korvash.settings.addCommandPolicyRule(listName, rule));
  }

  deleteCommandPolicyRule(listName: CommandPolicyListName, rule: string): Promise<void> {
    return this.#takeLists(korvash.settings.deleteCommandPolicyRule(listName, rule));
  }

  openCommandPolicyFile(): Promise<void> {
    return korvash.settings.openCommandPolicyFile();
  }

  applyMemorySnapshotUpdate(snapshot: MemorySnapshot): MemorySnapshot {
    this.memoryFilePath = snapshot.filePath;
    this.memoryContent = snapshot.content;
    // Handed back so that loadMemory and saveMemoryContent can end their promise chains here and
    // still answer the snapshot.
    return snapshot;
  }

  loadMemory(): Promise<MemorySnapshot | null> {
    return orLogged('Failed to load memory.md', () =>
      korvash.memory.get().then(this.applyMemorySnapshotUpdate),
    );
  }

  /** Answers the file's text, which is another one if somebody has changed it meanwhile; null after a failure. */
  saveMemoryContent(content: string): Promise<MemorySnapshot | null> {
    // The host gets the new text together with the one this window last received, on which the
    // edit was based. memoryContent must therefore not be set before the call.
    return orLogged('Failed to save memory.md', () =>
      this.#copy
        .reportingFailure(korvash.memory.setContent(content, this.memoryContent))
        .then(this.applyMemorySnapshotUpdate),
    );
  }

  openMemoryFile(): Promise<void> {
    return korvash.memory.openFile();
  }

  /**
   * The slot operations are not wrapped in orLogged: a rejection reaches the caller, and the
   * result is then not applied.
   */
  saveCurrentAgentSetting(): Promise<AgentSettingResult> {
    return korvash.agentSettings.saveCurrent().then(this.applyAgentSettingOperationResult);
  }

  applyAgentSetting(slotId: string): Promise<AgentSettingResult> {
    return korvash.agentSettings.apply(slotId).then(this.applyAgentSettingOperationResult);
  }

  overwriteAgentSetting(slotId: string): Promise<AgentSettingResult> {
    return korvash.agentSettings.overwrite(slotId).then(this.applyAgentSettingOperationResult);
  }

  deleteAgentSetting(slotId: string): Promise<AgentSettingResult> {
    return korvash.agentSettings.delete(slotId).then(this.applyAgentSettingOperationResult);
  }

  applyAgentSettingOperationResult(result: AgentSettingResult): AgentSettingResult {
    // The settings go in first, because the built-in tool and skill updates below note their
    // switches on top of that same copy.
    this.#copy.applyBackendSettingsUpdate(result.settings);
    this.applyCommandPolicyListsUpdate(result.commandPolicyLists);
    this.applyMemorySnapshotUpdate(result.memory);
    this.#tools.applyMcpToolsUpdate(result.mcpTools);
    this.#tools.applyBuiltInToolStatusUpdate(result.builtInTools);
    this.#skills.applySkillStatusUpdate(result.skills);
    this.agentSettingWarnings = [...result.warnings];
    return result;
  }

  clearAgentSettingWarnings(): void {
    this.agentSettingWarnings = [];
  }

  #takeLists(saving: Promise<CommandPolicyLists>): Promise<void> {
    // The host answers with complete lists, which replace the ones held here. A refused rule
    // leaves them as they were.
    return this.#copy.reportingFailure(saving.then(this.applyCommandPolicyListsUpdate));
  }
}
