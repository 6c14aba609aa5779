import type { AgentSettingResult } from '@tovrel/shared/settings/agentSettingResult.ts';
import {
  AGENT_SETTING_SNAPSHOT_VERSION,
  getAgentSettingProfileId,
  getFirstAvailableAgentSettingSlotNumber,
  normalizeAgentSettingProfileId,
  sortAgentSettingProfiles,
} from '@tovrel/shared/settings/agentSettingSlots.ts';
import type {
  AgentSettingProfile,
  AgentSettingSnapshot,
  AgentSettingState,
  BackendSettings,
  SettingsPatch,
} from '@tovrel/shared/settings/settings.ts';
import type { CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { present } from '../../util/present.ts';
import { buildBuiltInToolStatusSummary, buildSkillStatusSummary } from '../Gateway/toolingSummary.ts';

type Awaitable<T> = T | Promise<T>;

export interface AgentSettingProfileServiceOptions {
  settingsService: {
    getSettings(): BackendSettings;
    /** Lets what somebody has written into the settings file by hand count. */
    takeUpEdits(): unknown;
    setSettings(patch: SettingsPatch): void;
  };
  commandPolicyService: {
    /** False when the lists just read stand for a file that cannot be read. */
    readonly areListsKnown?: boolean;
    getLists(): Awaitable<CommandPolicyLists>;
    setLists(lists: CommandPolicyLists): Awaitable<unknown>;
  };
  mcpToolService: {
    getSummaries(): Awaitable<McpServerSummary[]>;
    setServerEnabledBatch(switches: Record<string, boolean>): Awaitable<McpServerSummary[]>;
  };
  skillService: {
    getAll(): Awaitable<SkillInfo[]>;
  };
  /** Without a profile id, both operations mean the default memory file. */
  memoryService: {
    getMemorySnapshot(profileId?: string): Awaitable<MemorySnapshot>;
    copyMemory(sourceProfileId: string | undefined, targetProfileId: string): Awaitable<unknown>;
    setMemoryAside(profileId: string): Awaitable<unknown>;
  };
  /** Awaited after every write of the settings. */
  onSettingsChanged?(settings: BackendSettings): Awaitable<void>;
}

/** What a snapshot holds beyond the settings document. */
interface Surroundings {
  /** Absent while the policy file cannot be read. */
  lists: CommandPolicyLists | undefined;
  servers: McpServerSummary[];
  skills: SkillInfo[];
}

/**
 * Keeps the agent's working configuration in up to five slots. Its changes take turns, but the settings may change
 * under any of them: none waits between reading the document and writing it back.
 */
export class AgentSettingProfileService {
  readonly #services: AgentSettingProfileServiceOptions;
  readonly #mutations = new TurnQueue();
  #autoSaveIsDue = false;
  #isStoring = false;

  constructor(services: AgentSettingProfileServiceOptions) {
    this.#services = services;
  }

  getState(): AgentSettingState {
    return this.#settings.agentSettings;
  }

  /** Saves the current configuration into the first free slot. */
  saveCurrent(): Promise<AgentSettingResult> {
    return this.#mutations.run(async () => {
      await this.#saveIntoFreeSlot();
      return this.#buildResult();
    });
  }

  /** Saves the current configuration into a slot that is taken. */
  overwrite(profileId: unknown): Promise<AgentSettingResult> {
    return this.#mutations.run(async () => {
      const id = requireProfileId(profileId);
      requireProfile(this.getState(), id);
      const surroundings = await this.#captureSurroundings();
      await this.#copyActiveMemory(id);

      await this.#store({ ...requireProfile(this.getState(), id), updatedAt: Date.now() }, surroundings);
      return this.#buildResult();
    });
  }

  /**
   * Puts a slot's configuration in force; its memory file becomes the agent's memory. The one that was in force goes into
   * its own slot first, so that whoever changes slots comes back to what they have left.
   */
  apply(profileId: unknown): Promise<AgentSettingResult> {
    return this.#mutations.run(async () => {
      const id = requireProfileId(profileId);
      requireProfile(this.getState(), id);
      await this.#saveActiveProfile();
      if (this.getState().activeProfileId === id) return this.#buildResult();
      const { snapshot } = requireProfile(this.getState(), id);
      const skills = await this.#services.skillService.getAll();
      await this.#services.commandPolicyService.setLists(snapshot.security.commandPolicyLists);

      const { patch, warnings } = createAppliedSettings(this.#settings, snapshot, skills);
      await this.#write({ ...patch, agentSettings: { activeProfileId: id } });
      // Servers take seconds to start. Whatever changes meanwhile belongs to this slot already.
      const mcpTools = await this.#applyMcpSwitches(snapshot);
      return this.#buildResult(warnings, mcpTools);
    });
  }

  /** Empties a slot; the settings in force stay as they are. */
  delete(profileId: unknown): Promise<AgentSettingResult> {
    return this.#mutations.run(async () => {
      const id = requireProfileId(profileId);
      requireProfile(this.getState(), id);
      // An active id without its profile becomes none when the document is normalised.
      await this.#write({ agentSettings: { profiles: this.getState().profiles.filter((p) => p.id !== id) } });
      return this.#buildResult();
    });
  }

  /** Brings the active slot up to date after a change of the settings; a failure waits for the next change. */
  async autoSaveActiveProfile(): Promise<void> {
    if (this.#autoSaveIsDue || this.#isStoring || !this.getState().activeProfileId) return;
    this.#autoSaveIsDue = true;
    await this.#mutations.run(() => this.#saveActiveProfile()).catch(() => {});
  }

  async #saveIntoFreeSlot(): Promise<void> {
    const slotNumber = getFirstAvailableAgentSettingSlotNumber(this.getState().profiles);
    if (slotNumber === null) throw new Error('All Agent Setting slots are already saved.');
    const id = getAgentSettingProfileId(slotNumber);
    const surroundings = await this.#captureSurroundings();
    // A slot that has been deleted has left its memory there.
    await this.#services.memoryService.setMemoryAside(id);
    await this.#copyActiveMemory(id);

    // A document restored meanwhile may have brought a profile for this very slot.
    if (this.getState().profiles.some((profile) => profile.id === id)) return this.#saveIntoFreeSlot();
    const now = Date.now();
    await this.#store({ id, slotNumber, createdAt: now, updatedAt: now }, surroundings);
  }

  async #saveActiveProfile(): Promise<void> {
    const surroundings = await this.#captureSurroundings().finally(() => {
      // The document is read next, so a change after this one needs an auto-save of its own.
      this.#autoSaveIsDue = false;
    });
    const { profiles, activeProfileId } = this.getState();
    const active = profiles.find(({ id }) => id === activeProfileId);
    if (active) await this.#store({ ...active, updatedAt: Date.now() }, surroundings);
  }

  get #settings(): BackendSettings {
    return this.#services.settingsService.getSettings();
  }

  async #captureSurroundings(): Promise<Surroundings> {
    const { commandPolicyService, mcpToolService, skillService } = this.#services;
    const lists = await commandPolicyService.getLists();
    return {
      lists: commandPolicyService.areListsKnown === false ? undefined : lists,
      servers: await mcpToolService.getSummaries(),
      skills: await skillService.getAll(),
    };
  }

  async #copyActiveMemory(targetId: string): Promise<void> {
    const { activeProfileId } = this.getState();
    if (activeProfileId === targetId) return;
    await this.#services.memoryService.copyMemory(activeProfileId ?? undefined, targetId);
  }

  /** Puts the current configuration into the slot of `profile` and makes it the active one. */
  async #store(profile: Omit<AgentSettingProfile, 'snapshot'>, surroundings: Surroundings): Promise<void> {
    this.#services.settingsService.takeUpEdits();
    const before = this.getState().profiles.find(({ id }) => id === profile.id);
    const lists = surroundings.lists ?? before?.snapshot.security.commandPolicyLists;
    if (!lists)
      throw new Error('The command policy file cannot be read. Repair it before you save a new slot.');
    const stored = { ...profile, snapshot: createSnapshot(this.#settings, lists, surroundings) };
    const others = this.getState().profiles.filter(({ id }) => id !== profile.id);
    // The slot holds what the document says: this change of the document calls for no auto-save.
    this.#isStoring = true;
    const written = this.#write({
      agentSettings: { profiles: sortAgentSettingProfiles([...others, stored]), activeProfileId: profile.id },
    });
    this.#isStoring = false;
    await written;
  }

  async #write(patch: SettingsPatch): Promise<void> {
    this.#services.settingsService.setSettings(patch);
    await this.#services.onSettingsChanged?.(this.#settings);
  }

  /** Switches the servers that the snapshot names and that still exist. */
  async #applyMcpSwitches(snapshot: AgentSettingSnapshot): Promise<McpServerSummary[]> {
    const { mcpToolService } = this.#services;
    const configured = await mcpToolService.getSummaries();
    return mcpToolService.setServerEnabledBatch(
      pick(
        snapshot.tools.mcp,
        configured.map(({ name }) => name),
      ),
    );
  }

  async #buildResult(warnings: string[] = [], mcpTools?: McpServerSummary[]): Promise<AgentSettingResult> {
    const { commandPolicyService, mcpToolService, skillService, memoryService } = this.#services;
    const skills = await skillService.getAll();
    const commandPolicyLists = await commandPolicyService.getLists();
    const servers = mcpTools ?? (await mcpToolService.getSummaries());
    const memory = await memoryService.getMemorySnapshot(this.getState().activeProfileId ?? undefined);
    const settings = this.#settings;
    return {
      settings,
      agentSettings: settings.agentSettings,
      commandPolicyLists,
      mcpTools: servers,
      builtInTools: buildBuiltInToolStatusSummary(settings.tools.builtIn),
      skills: buildSkillStatusSummary(skills, settings.tools.skills),
      memory,
      warnings,
    };
  }
}

function requireProfileId(value: unknown): string {
  const id = normalizeAgentSettingProfileId(value);
  if (id === null) throw new Error(`Invalid Agent Setting profile id: ${String(value)}`);
  return id;
}

function requireProfile({ profiles }: AgentSettingState, id: string): AgentSettingProfile {
  const profile = profiles.find((candidate) => candidate.id === id);
  if (!profile) throw new Error(`Agent Setting profile not found: ${id}`);
  return profile;
}

function createSnapshot(
  settings: BackendSettings,
  lists: CommandPolicyLists,
  { servers, skills }: Surroundings,
): AgentSettingSnapshot {
  const { models, tools, memory, recursionLimit, experimental, commandPolicyMode } = settings;
  const modelProfile = models.profiles.find(({ id }) => id === models.activeProfileId);
  return {
    version: AGENT_SETTING_SNAPSHOT_VERSION,
    security: { commandPolicyMode, commandPolicyLists: lists },
    tools: {
      builtIn: tools.builtIn,
      mcp: Object.fromEntries(servers.map(({ name, enabled }) => [name, enabled])),
    },
    skills: Object.fromEntries(skills.map(({ name }) => [name, tools.skills[name] !== false])),
    memory,
    workflow: { recursionLimit, experimental },
    model: present({ activeProfileId: models.activeProfileId, activeProfileName: modelProfile?.name }),
  };
}

/** The change that puts a snapshot in force; what the snapshot names and the system no longer has is passed over. */
function createAppliedSettings(
  { models, tools }: BackendSettings,
  { security, tools: savedTools, skills: savedSkills, memory, workflow, model }: AgentSettingSnapshot,
  skills: readonly SkillInfo[],
): { patch: SettingsPatch; warnings: string[] } {
  const { activeProfileId, activeProfileName } = model;
  const modelProfileExists = models.profiles.some(({ id }) => id === activeProfileId);
  const warnings =
    activeProfileId && !modelProfileExists
      ? [
          `Saved model profile "${activeProfileName || activeProfileId}" no longer exists. Current model profile was preserved.`,
        ]
      : [];
  return {
    warnings,
    patch: {
      commandPolicyMode: security.commandPolicyMode,
      tools: {
        builtIn: pick(savedTools.builtIn, Object.keys(tools.builtIn)),
        skills: pick(
          savedSkills,
          skills.map(({ name }) => name),
        ),
      },
      memory,
      recursionLimit: workflow.recursionLimit,
      experimental: workflow.experimental,
      ...(modelProfileExists && { models: { activeProfileId } }),
    },
  };
}

/** The switches of the given names, where there are any. */
function pick(
  switches: Readonly<Record<string, boolean>>,
  names: readonly string[],
): Record<string, boolean> {
  const wanted = new Set(names);
  return Object.fromEntries(Object.entries(switches).filter(([name]) => wanted.has(name)));
}
