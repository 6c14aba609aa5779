/*
 * Joins two answers of the host, the listing of skills and the enabled ones, into one list with a
 * switch on each entry. Loading, rescanning and deleting run through the same private step, which
 * also rereads the settings copy. A changed switch takes a shorter way: the statuses are merged
 * into the present list and noted in the copy.
 */
import type { SkillStatus } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** The skills that the host has found, and their switches. */
export class AgentSkills {
  skills: readonly (SkillInfo & { enabled: boolean })[] = [];
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  applySkillStatusUpdate(statuses: readonly SkillStatus[]): void {
    // Statuses without a name are dropped. If none remain, neither the list nor the settings copy
    // is touched.
    const switches = new Map(statuses.filter(({ name }) => name).map(({ name, enabled }) => [name, enabled]));
    if (switches.size === 0) return;
    // A skill that the statuses leave out keeps its switch: with a and b both on, an answer of
    // only b off gives a on and b off. A status for an unlisted skill adds no entry here.
    this.skills = this.skills.map((skill) => ({
      ...skill,
      enabled: switches.get(skill.name) ?? skill.enabled,
    }));
    this.#copy.note(({ tools }) => ({
      tools: { skills: { ...tools.skills, ...Object.fromEntries(switches) } },
    }));
  }

  async loadSkills(): Promise<void> {
    await orLogged('Failed to load skills', () => this.#take(korvash.skills.getAll()));
  }

  /** Has the host scan the skill folders again. */
  reloadSkills(): Promise<void> {
    return this.#take(korvash.skills.reload());
  }

  setSkillEnabled(name: string, enabled: boolean): Promise<void> {
    return this.#copy.reportingFailure(
      korvash.skills.setEnabled(name, enabled).then((statuses) => {
        this.applySkillStatusUpdate(statuses);
        return this.#copy.reread();
      }),
    );
  }

  async createSkill(): Promise<void> {
    await korvash.skills.create();
    await this.reloadSkills();
  }

  deleteSkill(filePath: string): Promise<void> {
    return this.#take(korvash.skills.delete(filePath));
  }

  editSkill(filePath: string): Promise<void> {
    return korvash.skills.openFile(filePath);
  }

  openSkillsFolder(): Promise<void> {
    return korvash.skills.openFolder();
  }

  /** The enabled ones are asked for after the listing, which may be a scan that finds new skills. */
  async #take(listing: Promise<SkillInfo[]>): Promise<void> {
    const all = await listing;
    // If either request fails, the assignment below is not reached and the former list stays.
    const [enabled] = await Promise.all([korvash.skills.getEnabled(), this.#copy.reread()]);
    const names = new Set(enabled.map(({ name }) => name));
    // After an await the code no longer runs inside a MobX action, so the change needs one of its
    // own.
    runInAction(() => {
      this.skills = all.map((skill) => ({ ...skill, enabled: names.has(skill.name) }));
    });
  }
}
