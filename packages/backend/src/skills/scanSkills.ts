import { access, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { mapConcurrently } from '../util/async/mapConcurrently.ts';
import { parseSkillText } from './frontmatter.ts';

export interface SkillLogger {
  error(message: string, error: unknown): void;
}

export const NESTED_SKILL_FILE = 'SKILL.md';

/** A skill directory may hold a whole dependency tree; the other users of the file system still get their turn. */
const FILES_AT_ONCE = 8;

const collator = new Intl.Collator();

/** Reads every skill below the roots, by name. Of skills with the same name the one found first counts. */
export async function scanSkills(roots: readonly string[], logger: SkillLogger): Promise<SkillInfo[]> {
  const skills = new Map<string, SkillInfo>();
  for (const root of roots) {
    for (const skill of await readRoot(root, logger)) {
      if (!skills.has(skill.name)) skills.set(skill.name, skill);
    }
  }
  const found = [...skills.values()];
  for (const skill of found) {
    if (skill.isNested) skill.supportingFiles = await listSupportingFiles(skill.baseDir, logger);
  }
  return found.sort((a, b) => collator.compare(a.name, b.name));
}

async function readRoot(root: string, logger: SkillLogger): Promise<SkillInfo[]> {
  try {
    await access(root);
  } catch {
    // Most of the roots exist on few machines.
    return [];
  }
  try {
    const entries = await readdir(root, { withFileTypes: true });
    const skills = await mapConcurrently(entries, FILES_AT_ONCE, async (entry) => {
      if (entry.name.startsWith('.')) return undefined;
      if (entry.isDirectory()) return readSkill(root, join(root, entry.name), NESTED_SKILL_FILE, true);
      const isFlatSkill = entry.isFile() && entry.name.toLowerCase().endsWith('.md');
      return isFlatSkill ? readSkill(root, root, entry.name, false) : undefined;
    });
    return skills.filter((skill) => skill !== undefined);
  } catch (error) {
    logger.error(`[FileSkillStore] Failed to read skill root: ${root}`, error);
    return [];
  }
}

async function readSkill(
  scanRoot: string,
  baseDir: string,
  fileName: string,
  isNested: boolean,
): Promise<SkillInfo | undefined> {
  const filePath = join(baseDir, fileName);
  // A directory without the file is no skill, nor is a file that cannot be read.
  const text = await readFile(filePath, 'utf8').catch(() => '');
  const { fields } = parseSkillText(text);
  const name = fields.get('name')?.trim();
  const description = fields.get('description')?.trim();
  if (!name || !description) return undefined;
  return { name, description, fileName, filePath, baseDir, scanRoot, isNested };
}

/** Every file below the skill's directory but the skill file itself and what is hidden, relative to it. */
async function listSupportingFiles(baseDir: string, logger: SkillLogger): Promise<string[]> {
  const files: string[] = [];
  for (let level = ['']; level.length > 0; ) {
    const listings = await mapConcurrently(level, FILES_AT_ONCE, async (directory) => {
      try {
        const entries = await readdir(join(baseDir, directory), { withFileTypes: true });
        return entries
          .filter(({ name }) => !name.startsWith('.'))
          .map((entry) => ({ path: join(directory, entry.name), isDirectory: entry.isDirectory() }));
      } catch (error) {
        logger.error(`[FileSkillStore] Failed to read skill directory: ${join(baseDir, directory)}`, error);
        return [];
      }
    });
    const entries = listings.flat();
    for (const { path, isDirectory } of entries) {
      if (!isDirectory && path !== NESTED_SKILL_FILE) files.push(path);
    }
    level = entries.filter(({ isDirectory }) => isDirectory).map(({ path }) => path);
  }
  return files.sort(collator.compare);
}
