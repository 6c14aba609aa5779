import { setTimeout } from 'node:timers/promises';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('AgentService_v2');

/** How long an answer waits for the skills on disk. A skill may bring a whole dependency tree, which takes seconds. */
const RELOAD_WAIT_MS = 50;

interface SkillStore {
  reload(): Promise<unknown>;
  getEnabledSkills(): Promise<SkillInfo[]>;
}

/** The skills as they lie on disk now or, when reading them takes long, as they were found last. */
export class EnabledSkills {
  readonly #store: SkillStore;
  #reloading: Promise<void> | undefined;

  constructor(store: SkillStore) {
    this.#store = store;
  }

  async list(): Promise<SkillInfo[]> {
    this.#reloading ??= this.#reload();
    await Promise.race([this.#reloading, setTimeout(RELOAD_WAIT_MS, undefined, { ref: false })]);
    return this.#store.getEnabledSkills();
  }

  async #reload(): Promise<void> {
    try {
      await this.#store.reload();
    } catch (error) {
      log.warn('Failed to reload the skills; those found before still count:', error);
    } finally {
      this.#reloading = undefined;
    }
  }
}
