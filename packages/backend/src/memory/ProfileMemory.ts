import { existsSync, renameSync } from 'node:fs';
import { resolve } from 'node:path';
import { normalizeAgentSettingProfileId } from '@tovrel/shared/settings/agentSettingSlots.ts';
import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { datedBackupPath } from '../util/disk/datedBackupPath.ts';
import { appendMemoryNote } from './appendMemoryNote.ts';
import { FileMemoryStore } from './FileMemoryStore.ts';

const MAIN_FILE = 'memory.md';
const SLOTS_DIRECTORY = 'agent-settings';

/**
 * The agent's memory: the main file and one file for each agent-setting slot. Only the id of a slot selects its file;
 * any other id means the main one, so that no id ever names a path.
 */
export class ProfileMemory {
  readonly #getDirectory: () => string;
  readonly #turns = new TurnQueue();

  /** `getDirectory` is asked by every operation. */
  constructor(getDirectory: () => string) {
    this.#getDirectory = getDirectory;
  }

  /** All that the memory consists of: the main file and the directory of the others. */
  getPaths(): string[] {
    return [MAIN_FILE, SLOTS_DIRECTORY].map((name) => resolve(this.#getDirectory(), name));
  }

  getMemoryFilePath(profileId?: string | null): Promise<string> {
    return this.#storeOf(profileId).getMemoryFilePath();
  }

  ensureMemoryFile(profileId?: string | null): Promise<string> {
    return this.#storeOf(profileId).ensureMemoryFile();
  }

  getMemorySnapshot(profileId?: string | null): Promise<MemorySnapshot> {
    return this.#turns.run(() => this.#storeOf(profileId).getMemorySnapshot());
  }

  async readMemory(profileId?: string | null): Promise<string> {
    return (await this.getMemorySnapshot(profileId)).content;
  }

  writeMemory(content: string, profileId?: string | null, expected?: string): Promise<MemorySnapshot> {
    return this.#turns.run(() => this.#storeOf(profileId).writeMemory(content, expected));
  }

  appendMemory(chunk: string, profileId?: string | null): Promise<MemorySnapshot> {
    return this.#turns.run(() => this.#storeOf(profileId).appendMemory(chunk));
  }

  /** Adds a one-line note and drops what it repeats or, in a file that grows too long, what is oldest. */
  appendNote(note: string, profileId?: string | null): Promise<MemorySnapshot> {
    return this.#turns.run(() =>
      this.#storeOf(profileId).changeMemory((content) => appendMemoryNote(content, note)),
    );
  }

  copyMemory(
    sourceProfileId: string | null | undefined,
    targetProfileId: string | null | undefined,
  ): Promise<MemorySnapshot> {
    return this.#turns.run(async () => {
      const { content } = await this.#storeOf(sourceProfileId).getMemorySnapshot();
      return this.#storeOf(targetProfileId).writeMemory(content);
    });
  }

  /** Gives the file of a slot a name of its own, under which nothing writes over it. */
  setMemoryAside(profileId: string): Promise<void> {
    return this.#turns.run(async () => {
      const path = await this.getMemoryFilePath(profileId);
      if (existsSync(path)) renameSync(path, datedBackupPath(path));
    });
  }

  #storeOf(profileId: string | null | undefined): FileMemoryStore {
    const slotId = normalizeAgentSettingProfileId(profileId);
    const slotPath = slotId === null ? [] : [SLOTS_DIRECTORY, slotId];
    return new FileMemoryStore({
      getMemoryFilePath: () => resolve(this.#getDirectory(), ...slotPath, MAIN_FILE),
    });
  }
}
