import { lstat, mkdir, readFile, realpath, rm, unlink, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve, sep } from 'node:path';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { type OpenPath, requireOpenPath } from '../util/disk/requireOpenPath.ts';
import { syncDirectory } from '../util/disk/syncDirectory.ts';
import { parseSkillText } from './frontmatter.ts';
import { distinctPaths } from './scanRoots.ts';
import { NESTED_SKILL_FILE, type SkillLogger, scanSkills } from './scanSkills.ts';
import { skillTemplate } from './skillTemplate.ts';

/** Names of files that an instruction may bring with it. A whole dependency tree would fill a model's window. */
const MAX_LISTED_FILES = 200;

export interface FileSkillStoreOptions {
  getScanRoots: () => string[] | Promise<string[]>;
  /** The directory where new skills are written. */
  getPrimaryRoot: () => string | Promise<string>;
  /** Only false disables a skill. */
  getSkillEnabledMap?: () => Record<string, boolean> | undefined;
  openPath?: OpenPath;
  logger?: SkillLogger;
}

/** Finds skill files in the host's directories and creates, reads and deletes them. */
export class FileSkillStore {
  readonly #options: FileSkillStoreOptions;
  readonly #creations = new TurnQueue();
  #cache: SkillInfo[] = [];
  #startedScans = 0;
  #cachedScan = 0;

  constructor(options: FileSkillStoreOptions) {
    this.#options = options;
  }

  /** Scans all directories anew and answers the skills by name. */
  async reload(): Promise<SkillInfo[]> {
    const scan = ++this.#startedScans;
    await this.ensureSkillsDir();
    const skills = await scanSkills(await this.resolveRoots(), this.#options.logger ?? console);
    // A slow scan that began earlier does not know the newest files.
    if (scan > this.#cachedScan) {
      this.#cachedScan = scan;
      this.#cache = skills;
    }
    return skills;
  }

  async getAll(): Promise<SkillInfo[]> {
    return this.#cache.length > 0 ? this.#cache : this.reload();
  }

  async getEnabledSkills(): Promise<SkillInfo[]> {
    const skills = await this.getAll();
    const enabled = this.#options.getSkillEnabledMap?.() ?? {};
    return skills.filter(({ name }) => enabled[name] !== false);
  }

  /** The skill's instructions, with the paths of the files that come with them. */
  async readSkillContentByName(name: string): Promise<{ info: SkillInfo; content: string }> {
    const info = (await this.getAll()).find((skill) => skill.name === name);
    if (!info) throw new Error(`Skill "${name}" not found`);
    const body = parseSkillText(await readFile(info.filePath, 'utf8')).body.trim();
    if (!info.supportingFiles?.length) return { info, content: body };
    const parts = [body, '## Supporting Files', `Skill directory: ${info.baseDir}`, listFiles(info)];
    return { info, content: parts.join('\n\n') };
  }

  createSkill(name: string, description: string, content: string): Promise<{ skill: SkillInfo }> {
    // Of two creations of one name at the same time, the second must see the first.
    return this.#creations.run(() => this.#createSkill(toOneLine(name), toOneLine(description), content));
  }

  async #createSkill(skillName: string, description: string, content: string): Promise<{ skill: SkillInfo }> {
    const skills = await this.reload();
    if (skills.some((skill) => skill.name === skillName)) {
      throw new Error(`Skill "${skillName}" already exists. Please use a different name.`);
    }
    const text = ['---', `name: ${skillName}`, `description: ${description}`, '---', '', content].join('\n');
    const stem = toFileStem(skillName);
    const filePath =
      (await this.#writeNew(`${stem}.md`, text)) ??
      (await this.#writeAtFreeTime((time) => ({ fileName: `${stem}-${time.getTime()}.md`, text })));
    const skill = (await this.reload()).find((found) => found.filePath === filePath);
    if (!skill) throw new Error('Skill file created but metadata cache lookup failed');
    return { skill };
  }

  async createSkillFromTemplate(): Promise<SkillInfo> {
    await this.ensureSkillsDir();
    const filePath = await this.#writeAtFreeTime((time) => ({
      fileName: `skill-${time.getTime()}.md`,
      text: skillTemplate(time),
    }));
    const skill = (await this.reload()).find((found) => found.filePath === filePath);
    if (!skill) throw new Error('Skill creation succeeded but metadata cache lookup failed');
    return skill;
  }

  async deleteSkillFile(fileName: string): Promise<void> {
    // Every nested skill has this file name, so it names none of them.
    const filePath = fileName === NESTED_SKILL_FILE ? undefined : await this.#findFile(fileName);
    if (filePath === undefined) throw new Error(`Skill file "${fileName}" not found`);
    await unlink(filePath);
    await this.reload();
  }

  async openSkillFile(fileName: string): Promise<void> {
    const openPath = requireOpenPath(this.#options.openPath);
    const filePath = await this.#findFile(fileName);
    if (filePath === undefined) throw new Error(`Skill file "${fileName}" not found in any skill directory`);
    await openPath(filePath);
  }

  async openSkillsFolder(): Promise<void> {
    const openPath = requireOpenPath(this.#options.openPath);
    await this.ensureSkillsDir();
    await openPath(await this.resolvePrimaryRoot());
  }

  /** Creates the directory for new skills. A failure shows where it matters: when a skill is written. */
  async ensureSkillsDir(): Promise<void> {
    await mkdir(await this.resolvePrimaryRoot(), { recursive: true }).catch(() => undefined);
  }

  async resolveRoots(): Promise<string[]> {
    return distinctPaths([...(await this.#options.getScanRoots()), await this.#options.getPrimaryRoot()]);
  }

  async resolvePrimaryRoot(): Promise<string> {
    return resolve(await this.#options.getPrimaryRoot());
  }

  /** A whole path counts only as that of a listed skill; a name is the first such regular file really inside a root. */
  async #findFile(fileName: string): Promise<string | undefined> {
    if (isAbsolute(fileName))
      return (await this.getAll()).find(({ filePath }) => filePath === fileName)?.filePath;
    for (const root of await this.resolveRoots()) {
      const filePath = join(root, fileName);
      try {
        const isInside = (await realpath(filePath)).startsWith((await realpath(root)) + sep);
        if (isInside && (await lstat(filePath)).isFile()) return filePath;
      } catch {
        // Not in this root.
      }
    }
    return undefined;
  }

  /** Writes a file into the primary root; answers nothing when the name is taken. */
  async #writeNew(fileName: string, text: string): Promise<string | undefined> {
    const filePath = join(await this.resolvePrimaryRoot(), fileName);
    try {
      await writeFile(filePath, text, { flag: 'wx', flush: true });
      await syncDirectory(dirname(filePath));
      return filePath;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return undefined;
      // A full disk has room for the name of a file, though not for its text.
      await rm(filePath, { force: true });
      throw error;
    }
  }

  /** Writes a file whose name carries the time, or the next millisecond that no file carries yet. */
  async #writeAtFreeTime(compose: (time: Date) => { fileName: string; text: string }): Promise<string> {
    for (let time = Date.now(); ; time++) {
      const { fileName, text } = compose(new Date(time));
      const filePath = await this.#writeNew(fileName, text);
      if (filePath !== undefined) return filePath;
    }
  }
}

function listFiles({ baseDir, supportingFiles: files = [] }: SkillInfo): string {
  const format = (listed: readonly string[]) => listed.map((file) => `- ${join(baseDir, file)}`).join('\n');
  if (files.length <= MAX_LISTED_FILES) return format(files);
  const depthOf = (file: string) => file.split(sep).length;
  const nearest = files.toSorted((a, b) => depthOf(a) - depthOf(b)).slice(0, MAX_LISTED_FILES);
  return `${format(nearest)}\n(The directory has ${files.length - nearest.length} more files.)`;
}

/** A line break would end the field in the skill file. */
function toOneLine(text: string): string {
  return text.replace(/[\r\n]+/g, ' ');
}

function toFileStem(name: string): string {
  const stem = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return stem || 'skill';
}
